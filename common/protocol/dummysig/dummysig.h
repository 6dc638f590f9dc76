// The module "dummysig": the internal endpoint, a signalling stack that terminates calls inside the
// device. Depending on its kind, an instance plays announcements, tones, music or an echo, sends
// and receives fax, or leaves its calls to SOAP clients.
//     dummysig NAME 0 music|tone|announce|echo|soap|webfax [/trace]
#pragma once

#include "common/lib/list.h"
#include "common/protocol/dummysig/dummysig_call.h"
#include "common/protocol/dummysig/dummysig_dect.h"
#include "common/protocol/soap/soap_appl.h"

namespace tarv_os {

class dummysig;
class dummysig_session;

enum class dummysig_kind : uint8_t { announce, tone, music, echo, soap, webfax };

// The endpoint as the call layer sees it.
class sig final : public signaling {
public:
    explicit sig(dummysig& module);
    void configure(arguments args);

    voip_protocol get_prot() override { return voip_protocol::internal; }
    call* create_call(serial& user, context_t context, uint32_t options, const char* name,
                      bool trace) override;
    void serial_event(serial* sender, event& e) override;

    dummysig_call_user* find(serial* call) const; // null if the call belongs to another stack
    dummysig_call& new_call();                    // creates a call, which has no user yet
    void offer(dummysig_call& call, const event& setup);

    dummysig_kind kind() const { return kind_; }
    const char* kind_name() const;
    int channel_type(int wanted) const;

    dummysig& module;
    std::vector<dummysig_call_user*> listeners; // listeners in the order of their registration
    owning_list<dummysig_call> untaken_calls;

private:
    void on_close(serial_event_close& e);

    dummysig_kind kind_ = dummysig_kind::announce;
    owning_list<dummysig_call_user> calls_;
    // A listener that refuses all calls while there is no other.
    dummysig_call_user* internal_ = nullptr;
};

class dummysig final : public modular, public soap_appl {
public:
    static inline constinit soap_methods methods;

    explicit dummysig(const char* instance_name);
    ~dummysig() override;

    bool configure(bool is_new, arguments args) override;
    void* get_interface(interface_id wanted) override { return endpoint.get_interface(wanted); }
    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override;
    modular_session* login(modular_login& e) override { return get_http_session(e); }
    const char* admin(soap_http_session&, xml_io&, packet) override { return "error\r\n"; }
    std::unique_ptr<soap_handle_session> create_session(soap_message& request) override;

    using soap_appl::sessions; // sessions of SOAP clients, each a dummysig_session

    dummysig_dect dect{*this};
    sig endpoint{*this};
};

} // namespace tarv_os
