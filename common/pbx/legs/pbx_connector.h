// The leg of a call on a protocol stack.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_receiver.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

// Ends when its stack sends SIG_REL. The stack also answers a SIG_REL from the PBX with one of its
// own.
class pbx_connector final : public pbx_connector_api, private pbx_receiver {
public:
    MEM_CLASS(pbx_connector, "pbx_connector")

    // Creates a leg with a call, a facility entity and, for a setup with media, a channel. Null if
    // the stack creates no call.
    static pbx_connector* create(pbx_api& pbx, shared_signaling on, const sig_event_setup& setup,
                                 const char* name);
    explicit pbx_connector(pbx_api& pbx);

    // Accepts the call offered to a listener, and returns the facilities of its setup.
    std::vector<event> accept(serial& listener, const sig_event_setup& setup);

    void send(event e) override;
    bool is_media_end() const override { return stack_.channel(); }
    void channel_xmit(event e) override { stack_.send_to_channel(std::move(e)); }
    const sig_event_media_info* media_info() const override { return media_info_.get(); }
    bool keeps_early_media() const override {
        return stack_.stack() && stack_.stack()->get_prot() == voip_protocol::h323;
    }

private:
    void on_event(serial* sender, event& e) override;
    void keep_media_info(const sig_event_media_info& info);
    void on_channel_event(event& e);
    void on_end() override;

    call_handle stack_;
    std::unique_ptr<sig_event_media_info> media_info_;
    bool release_sent_ = false;
};

} // namespace tarv_os
