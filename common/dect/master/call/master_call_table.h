// Owns the master calls and their legs at the radios.
#pragma once

#include "common/dect/master/interface/dectmaster_call_if.h"
#include "common/lib/document/xml.h"
#include "common/voip/call_handle.h"

#include <map>
#include <memory>
#include <string>

namespace tarv_os {

class dectmaster_call;
class dectmaster_radio_call;
class dectmaster_reg_if;
struct master_context;

class master_call_table {
public:
    explicit master_call_table(master_context& master);
    ~master_call_table();

    enum class from : uint8_t { pbx, handset };
    dectmaster_call& add(const dectmaster_ep& endpoint, const shared_signaling& pbx, from side,
                         sig_event_setup& setup);
    // Adds a call from a handset, with `leg` towards its radio.
    dectmaster_call_if* add_for_leg(dectmaster_radio_call_if& leg, dectmaster_ep& endpoint,
                                    sig_event_setup& setup, const std::vector<event>& facilities);

    // Adds a leg at the radio to a call that is being offered. `broadcast` is for calls to any
    // handset, which no single radio can refuse. Does nothing if the radio has unregistered or the
    // offer was withdrawn.
    void offer(dectmaster_call_if& call, context_t radio, leg_offer::leg_kind kind);
    // Adds the leg of a call that a radio offers; `entity` has decoded its setup. Null if the stack
    // creates no call.
    dectmaster_radio_call* add_leg(const dectmaster_reg_if& radio, bool with_media,
                                   std::unique_ptr<facility_entity> entity);

    // The legs of the handset's running calls, oldest first. Legs whose radio has unregistered are
    // left out.
    std::vector<dectmaster_radio_call_if*> running_legs(const dectmaster_ep& endpoint) const;
    // Call when the leg is selected.
    void add_running(const std::string& ipei, dectmaster_radio_call& leg);

    // Sends the inquiry to the first call on the trunk. Returns false if the trunk has no call.
    bool send_on_trunk(const signaling& trunk, event inquiry);
    void release_pbx(const dectmaster_ep& endpoint); // sends SIG_REL on the PBX side of each call
    void closed(serial* object);                     // call when the object has sent SERIAL_CLOSE

    // ---- For the administration
    bool empty() const { return calls_.empty(); }
    void write_xml(xml_io& xml, xml_io::index parent) const; // leaves out calls without a PBX side
    void write_xml(xml_io& xml, xml_io::index parent, uint16_t id) const;
    // Clears the call with this id only if it belongs to the conference.
    void clear(uint16_t id, const call_identifier& conference);

private:
    dectmaster_radio_call* add_leg(const dectmaster_reg_if& radio, leg_offer::leg_kind kind,
                                   bool with_media, std::unique_ptr<facility_entity> entity);

    master_context& master_;
    std::map<serial*, std::unique_ptr<dectmaster_call>> calls_;
    std::map<uint64_t, dectmaster_call*> by_age_;
    std::multimap<std::string, dectmaster_call*, std::less<>> by_ipei_;
    std::map<serial*, std::unique_ptr<dectmaster_radio_call>> legs_;
    std::multimap<std::string, dectmaster_radio_call*, std::less<>> running_;
    uint64_t last_call_ = 0; // pages and logs show only the lower 32 bits
    uint16_t last_leg_ = 0;
};

} // namespace tarv_os
