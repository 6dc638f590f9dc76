// A complete DECT system on one network: the master in its user database, a PBX that shares its
// directory, radios, and SIP phones. All of them are real; the test plays the handsets on the air
// side of the radios, and the users of the phones.
//
//     dect_system rig;
//     rig.put_handset("anna", "10", ipei);
//     dect_device& kitchen = rig.add_radio(1);
//     kitchen.subscribe(ipei);
//     kitchen.locate(ipei);
//     const fake_call_ptr handset = kitchen.dial(ipei, "20");
#pragma once

#include "common/dect/radio/dectradio.h"
#include "common/dect/users/credentials.h"
#include "common/dect/users/dectusers.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "test/os/identity.h"
#include "test/unit/rig/command_service.h"
#include "test/unit/rig/dect/dect_master_rig.h"
#include "test/unit/rig/dect/fake_forwarder.h"
#include "test/unit/rig/media_rig.h"

namespace tarv_os {

// How the system finds a handset for a call. Either all radios know and page all handsets, or each
// radio knows only those that it has asked for, and the master knows where they are. The value is a
// start argument of all DECT modules.
enum class handset_search : uint8_t { everywhere, where_it_is };

// The air side of a radio. Releases a handset when the radio requests that.
class played_air : public fake_signaling {
public:
    using fake_signaling::fake_signaling;

private:
    void serial_event(serial* sender, event& e) override {
        if (const auto* moved = e.as<sig_event_dect_location_cancel>())
            send_bound(sig_event_dect_location_cancel_cfm{moved->ref});
        else if (const auto* removed = e.as<sig_event_dect_del>())
            send_bound(sig_event_dect_del_ack{removed->ref});
        fake_signaling::serial_event(sender, e);
    }
};
inline module_of<recording_module<played_air>> played_air_kind("test_dect_air");

// A device with a radio, at 192.0.2.(20 + number).
class dect_device {
public:
    dect_device(memory_network& net, unsigned number, handset_search search,
                const std::string& options)
        : name_(lib_string("RADIO%u", number)), serial_number_(lib_string("00-00-%02u", number)),
          search_(search), commands_(command_service::start((name_ + "_CMD").c_str())),
          box_(net, name_, ip_addr::v4(192, 0, 2, 20 + number)),
          air_(start_module<played_air>("test_dect_air", name_ + "_AIR")) {
        air_->coders = {coder::g711a, coder::g729a};
        start(options);
    }
    ~dect_device() { stop(); }

    void start(const std::string& options) {
        const device_identity before = the_device;
        the_device.short_serial_number = serial_number_.c_str();
        module_ = start_module<modular>("dectusers", name_ + "_DECT", "0 - PBX0 LOG0 0");
        const auto add = [&](const char* kind, const std::string& line) {
            modman::cmd_cmdline(lib_string("%s_DECT %s %s", name_, kind, line).c_str());
        };
        add("dectlocalusers", "USERS");
        add("dectdisplay", "DISPLAY USERS");
        add("dectradio", lib_string("RADIO %s %u %s_AIR DISPLAY USERS %s_CMD 8 4 %s", name_,
                                    search_, name_, name_, options));
        serial_queue_run();
        the_device = before;
    }
    void stop() {
        module_.reset();
        serial_queue_run();
    }

    radio_context& radio() const {
        return dynamic_cast<dectradio&>(*module_->find_entity("RADIO")).context();
    }
    dectlocalusers& users() const {
        return dynamic_cast<dectlocalusers&>(*module_->find_entity("USERS"));
    }
    dectlocalendpoint* handset(std::string_view ipei) const { return users().find_handset(ipei); }
    std::string known_handsets() const { // one line per handset
        std::string all;
        for (auto* each = users().next_handset(""); each; each = users().next_handset(each->ipei))
            all += each->xml() + "\n";
        return all;
    }
    context_t reference(std::string_view ipei) const {
        const dectlocalendpoint* const known = handset(ipei);
        return known ? known->reference : 0;
    }
    const ip_addr& addr() const { return box_.addr; }
    fake_signaling& air() const { return *air_; }
    command_service& commands() const { return *commands_; }

    // ---- Actions of a handset at this radio

    void send_from_air(event e) const {
        air_->send_bound(std::move(e));
        run_for(100);
    }
    void subscribe(const std::string& ipei) const {
        send_from_air(sig_event_dect_req{.ipei = ipei, .ar_request = 1});
        send_from_air(
            sig_event_dect_subscription{.ipei = ipei, .subscription = byte_view("key", 3)});
    }
    void locate(const std::string& ipei) const {
        send_from_air(sig_event_dect_location_update{.ref = reference(ipei)});
        send_from_air(sig_event_dect_location_complete{.ref = reference(ipei)});
    }
    fake_call_ptr dial(const std::string& ipei, const std::string& number,
                       std::vector<event> facilities = {}) const {
        sig_event_setup setup{.reference = reference(ipei), .media = {.channel = any_channel}};
        if (!number.empty())
            setup.cdpn = party_number(party_number::unknown, number);
        if (!facilities.empty())
            setup.facilities = event_to_packet(std::move(facilities));
        fake_call_ptr made = air_->offer(std::move(setup));
        run_for(50);
        return made;
    }
    fake_call_ptr ringing(const std::string& ipei) const {
        fake_call_ptr call = air_->take_call(reference(ipei));
        while (call && call->is_over()) // the call was answered at another radio
            call = air_->take_call(reference(ipei));
        return call;
    }

private:
    const std::string name_, serial_number_;
    const handset_search search_;
    const std::unique_ptr<command_service> commands_;
    h323_device box_;
    const std::unique_ptr<fake_signaling> air_;
    std::unique_ptr<modular> module_;
};

class dect_system : public dect_master_rig {
public:
    static constexpr char master_options[] =
        "/mode ACTIVE /pari-active /gk 192.0.2.10 /gk-id pbx.example ";

    // With stacks::sip and the option "/prot SIP" the handsets register at the PBX over SIP.
    explicit dect_system(const std::string& options = "", stacks how = stacks::h323,
                         handset_search search = handset_search::where_it_is)
        : dect_master_rig(master_options + options, how, lib_string("%u TEST IP4 AIRSYNC", search)),
          search_(search), pbx_stack_(net, "PBXSIG", ip_addr::v4(192, 0, 2, 10)),
          // The session timer ends calls whose BYE was lost.
          pbx_sip_(start_module<module_entity>("sip", "SIP0", "0 PBXSIG_TCP /session-expires 90")),
          phones_sip_(start_phones()),
          tones_(start_module<fake_signaling>("test_fake_signaling", "TONES")),
          pbx_(start_module<modular>("pbx", "PBX0",
                                     "0 LDAPDIR0 PBXSIG TONES LOG0 LDAPDIR0 LOG0 . . LOG0 . . "
                                     "LDAPDIR0 /mode master /gk-id pbx.example")) {
        pbx().interfaces().add(provider_in(*pbx_sip_));
        vars.create_text("LDAPREP0", "STATUS", -1, "Disabled");
        run_for(ticks_per_second);
        dynamic_cast<dectusers&>(users()).context().secrets.set_password(password);
        run_for(ticks_per_second);
    }

    static constexpr char password[] = "system secret";
    pbx_api& pbx() const { return *modular_to_api(pbx_.get()); }

    // Adds a user with the DECT handset `ipei`. If `ipei` is empty, the user has no handset yet.
    void put_handset(const std::string& name, const std::string& number, const std::string& ipei) {
        put_entry(name,
                  {{"h323", name},
                   {"e164", number},
                   {"pbx", "<user/>"},
                   {"pbx", lib_string("<gw name='%s' ipei='%s'/>", users().system_name(), ipei)}});
        run_for(ticks_per_second);
    }

    dect_device& add_radio(unsigned number, const std::string& options = "/master 192.0.2.1") {
        vars.create("RADIO", "MASTERPWD", -1, std::string_view(password));
        dect_device& made = radios_.emplace_back(net, number, search_, options);
        run_for(3 * ticks_per_second);
        return made;
    }

    // Adds a SIP phone, which registers at the PBX.
    app_line& add_phone(const std::string& name, const std::string& number) {
        put_entry(name, {{"h323", name}, {"e164", number}, {"pbx", "<user/>"}});
        voip_provider& stack = provider_in(*phones_sip_);
        app_line& made =
            phones_.emplace_back(stack, signaling_config{.addr = ip_addr::v4(192, 0, 2, 10),
                                                         .voip_type = voip_type::reg_endpoint,
                                                         .gk_id = "pbx.example",
                                                         .alias = h323_aliases(name.c_str()),
                                                         .options = voip_option::send_facilities});
        made.listen();
        run_for(2 * ticks_per_second);
        return made;
    }

    // Returns the number of living objects of all kinds of calls and their parts: "sip_call=1
    // sip_channel=1".
    std::string alive() const {
        run_for(60 * ticks_per_second); // longest timer of a call that has ended
        std::string all;
        for (const char* kind : {"call_attempt",
                                 "dectdisplay_call",
                                 "dectmaster_call",
                                 "dectmaster_radio_call",
                                 "dectmaster_handover",
                                 "dectmaster_sys_call",
                                 "dectradio_call",
                                 "dectradio_dectcall",
                                 "dectradio_mastercall",
                                 "dectradio_ho_in",
                                 "dectradio_ho_out",
                                 "dectradio_fty_call",
                                 "dectradio_confcall",
                                 "h323_call",
                                 "h323_channel",
                                 "h450_entity",
                                 "pbx_connector",
                                 "pbx_transfering",
                                 "pbx_trunk_call",
                                 "relay_entity",
                                 "sip_call",
                                 "sip_channel"})
            if (const size_t count = mem_init(kind, 0).live())
                all += lib_string("%s=%u ", kind, count);
        return all + lib_string("forwarder=%u sockets=%u", forwarder.open.size(),
                                media_.host.socket_count());
    }

    fake_forwarder forwarder; // one forwarder for all radios, which also share the media address
    static constexpr ip_addr media_addr = ip_addr::v4(192, 0, 2, 40);

private:
    std::unique_ptr<module_entity> start_phones() {
        net.add_host("PHONES", ip_addr::v4(192, 0, 2, 30));
        return start_module<module_entity>("sip", "SIP1", "0 PHONES");
    }

    const handset_search search_;
    media_device media_{net, "MEDIA", media_addr};
    h323_device pbx_stack_;
    const std::unique_ptr<module_entity> pbx_sip_, phones_sip_;
    const std::unique_ptr<fake_signaling> tones_;
    const std::unique_ptr<modular> pbx_;
    std::list<app_line> phones_;
    std::list<dect_device> radios_;
};

} // namespace tarv_os
