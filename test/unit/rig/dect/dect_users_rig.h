// The user database of a DECT system, in a device with the real PBX and directory. The test plays
// the master, as far as the database uses it.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/dect/location_provider.h"
#include "common/dect/protocol/dect_message.h"
#include "common/dect/users/dectusers.h"
#include "test/unit/rig/pbx_rig.h"

#include <map>

namespace tarv_os {

using handset_entries = std::map<std::string, handset_entry>; // by IPEI

// Returns one line per handset, so that a failed test shows the differences.
inline std::string described(const handset_entries& handsets) {
    std::string all;
    for (const auto& [ipei, handset] : handsets)
        all +=
            write_dect_message(users_message(users_handsets{.handsets = {handset}})).str() + "\n";
    return all;
}

class radio_copy {
public:
    handset_entries handsets;
    int messages = 0;
    text sys_config; // last system configuration received

    void apply(const users_handsets& message) {
        if (message.first || (message.command == users_command::overwrite && complete_))
            cursor_.clear();
        ++messages;
        for (const handset_entry& handset : message.handsets) {
            if (message.command == users_command::remove) {
                handsets.erase(handset.ipei);
                continue;
            }
            handsets[handset.ipei] = handset;
            if (message.command == users_command::overwrite)
                forget_between(handset.ipei, std::exchange(cursor_, handset.ipei));
        }
        if (message.command == users_command::overwrite && (complete_ = message.last))
            forget_between("", cursor_);
    }

private:
    void forget_between(const std::string& low, const std::string& high) {
        std::erase_if(handsets, [&](const auto& each) {
            return each.first > low && (high.empty() || each.first < high);
        });
    }

    std::string cursor_;
    bool complete_ = true;
};

class dect_master_double final : public dectusers_monitor, public location_provider {
public:
    // Notifications from the database, such as "loaded add(000010000001)".
    std::string notifications;
    std::map<context_t, radio_copy> radios;
    std::vector<context_t> located_at; // radios where every handset is
    std::string feature_form;          // feature settings of every handset

    std::string news() { return std::exchange(notifications, {}); }

private:
    void note(std::string_view what) {
        notifications.append(notifications.empty() ? "" : " ").append(what);
    }

    void admin_password_changed() override { note("password"); }
    void system_arguments_changed() override { note("settings"); }
    void users_loaded() override { note("loaded"); }
    void handset_added(const dectendpoint& handset) override {
        note(lib_string("add(%s)", handset.ipei));
    }
    void handset_changed(const dectendpoint& handset, uint16_t changes) override {
        note(lib_string("change(%s,0x%x)", handset.ipei, changes));
    }
    void handset_removed(const dectendpoint& handset) override {
        note(lib_string("remove(%s)", handset.ipei));
    }
    void subscription_progress(std::string_view ipei, bool complete) override {
        note(lib_string("subscribe(%s,%u)", ipei, complete));
    }
    packet check_handset_edit(const dectendpoint&, arguments) override {
        return feature_form.empty() ? packet() : packet(feature_form);
    }
    void send_to_radio(context_t radio, const packet& message) override {
        const auto read = read_dect_message(message);
        if (!radios.contains(radio) || !read)
            return note("?");
        const auto* users = dect_message_as<users_message>(read);
        if (const auto* message = users ? std::get_if<users_handsets>(users) : nullptr)
            radios[radio].apply(*message);
        else if (const auto* config = users ? std::get_if<users_sys_config>(users) : nullptr)
            radios[radio].sys_config = config->dect.str();
    }
    std::vector<context_t> radios_of(std::string_view) override { return located_at; }
    ip_addr pbx_of(std::string_view) override { return {}; }
    pbx_type pbx() override { return {}; }
};

class dect_users_rig : public pbx_rig {
public:
    // If `start` is true, the master starts immediately.
    explicit dect_users_rig(const std::string& operation = "0", bool start = true) {
        vars.create_text("LDAPREP0", "STATUS", -1, "Disabled");
        module_ =
            start_module<dectusers>("dectusers", "DECT", "0 PBX0-DIR PBX0 PBX0-LOG " + operation);
        if (start)
            start_master();
    }

    void start_master() {
        users().set_roles({.master = true});
        users().add_users_monitor(master);
        users().set_location_provider(&master);
        users().connect();
        run_for(1);
    }
    void restart() {
        module_.reset();
        module_ = start_module<dectusers>("dectusers", "DECT", "0 PBX0-DIR PBX0 PBX0-LOG 0");
        start_master();
    }

    dectusers& users() const { return *module_; }
    dectuser* find_user(std::string_view number) const { // returns null if there is none
        return users().context().users.find_number(number);
    }
    dectuser& user(std::string_view number) const {
        dectuser* const found = find_user(number);
        if (!found)
            fail(lib_string("there is no user %s", number).c_str());
        return *found;
    }
    handset_entries known_handsets() const {
        handset_entries all;
        for (auto* each = users().handsets().next(""); each;
             each = users().handsets().next(each->ipei))
            all[each->ipei] = each->entry();
        return all;
    }
    ldap_entry entry(const std::string& cn) { return reader_.entry(cn); }

    // Adds a user. `gw` has the attributes of the user's handset, or of a place for a handset.
    void put_dect_user(const std::string& name, const std::string& number, const std::string& gw) {
        put_user(name, number, {"<user/>", "<gw name=\"DECT\" " + gw + "/>"});
    }
    void subscribe(const std::string& ipei, context_t radio = 0) {
        const octets key(ipei.data(), ipei.size());
        users().radio_message(users_subscription{.ipei = ipei, .subscription = key}, radio);
        run_for(1);
    }

    dect_master_double master;

private:
    class entry_reader : public event_recorder<> {
    public:
        explicit entry_reader(ldapapi& directory) {
            partner = directory.create_conn({.user = this});
            send(ldap_event_bind{.dn = "cn=PBX0"});
        }
        ldap_entry entry(const std::string& cn) {
            send(ldap_event_search{.base = ldap_dn_of(cn), .filter = "(cn=*)"});
            const auto& found = last<ldap_event_search_result>().entries;
            return found.empty() ? ldap_entry() : found[0];
        }
    };

    entry_reader reader_{*modman::find_interface<ldapapi>("PBX0-DIR")};
    std::unique_ptr<dectusers> module_;
};

} // namespace tarv_os
