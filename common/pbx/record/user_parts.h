// Lists and settings in a user's entry, each stored as one XML element. They are plain values; an
// empty text means none.
//
// read_record() reads the element, and ignores what is invalid; add_record() adds it to a parent.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/voip/fty/fty_party.h"

#include <optional>
#include <string>
#include <vector>

namespace tarv_os {

class record_io;
class xml_body_node;

// A condition that depends on a boolean object.
struct bool_condition {
    std::string name; // empty: the condition always holds
    bool inverted = false;

    bool holds(bool value_of_the_object) const {
        return name.empty() || value_of_the_object != inverted;
    }
    bool layout(record_io& io);
    bool operator==(const bool_condition&) const = default;
};

// A party to call, by number or name.
struct party_record {
    std::string e164;
    std::string h323;

    static party_record of(const sig_party& party);
    sig_party party() const;
    bool empty() const { return e164.empty() && h323.empty(); }
    bool layout(record_io& io);
    bool operator==(const party_record&) const = default;
};

struct membership_record {
    static constexpr char element_name[] = "grp";

    enum class dynamic : uint8_t { none, in, out };
    std::string name;
    bool active = false; // sees the calls of the other members
    dynamic dyn = dynamic::none;

    bool layout(record_io& io);
    bool operator==(const membership_record&) const = default;
};

// A rule of call diversion.
struct diversion_record {
    static constexpr char element_name[] = "cd";

    enum class kind : uint8_t { cfu, cfb, cfnr, unknown };
    struct source {
        party_record party; // a number matches all numbers that begin with it
        std::optional<bool> external;
        bool names(const sig_party& who) const;
        bool layout(record_io& io);
        bool operator==(const source&) const = default;
    };
    // `only` is stored as <src type="do">, `all_but` as "dont".
    enum class source_rule : uint8_t { any, only, all_but };

    kind type = kind::cfu;
    bool_condition condition;
    party_record target;
    source_rule callers = source_rule::any;
    std::vector<source> sources;

    bool is_unconditional() const { return condition.name.empty() && callers == source_rule::any; }
    bool applies_to(const sig_party& caller, bool is_external) const; // doesn't check `condition`
    bool exempts(const sig_party& who) const;                         // `all_but` names this caller
    bool layout(record_io& io);
    bool operator==(const diversion_record&) const = default;
};

// A party that rings together with the user's phones.
struct fork_record {
    static constexpr char element_name[] = "fork";

    party_record target;
    std::string mobility; // the object that places the call
    bool_condition condition;
    uint32_t delay = 0; // seconds; `min` and `max` are in seconds, too
    std::string hw;
    bool off = false;
    bool cw = false; // call waiting
    uint32_t min = 0;
    uint32_t max = 0;
    bool gsm = false;

    bool layout(record_io& io);
    bool operator==(const fork_record&) const = default;
};

struct device_record {
    static constexpr char element_name[] = "device";

    // A registration that the PBX makes on behalf of the device.
    struct registration {
        std::string voip; // name of the VoIP interface
        ip_addr prim;
        ip_addr alt;
        bool media_relay = false;
        std::string coder; // "-", "G711A", "G711u" or "G729"
        std::string gk_id;
        bool layout(record_io& io);
        bool operator==(const registration&) const = default;
    };

    std::string hw;
    std::string text;
    bool admin = false; // the device registers with the PBX's password
    bool tls = false;
    bool no_mob = false;
    bool no_filter = false;
    std::optional<registration> reg;

    bool layout(record_io& io);
    bool operator==(const device_record&) const = default;
};

struct contact_record {
    static constexpr char element_name[] = "c";

    enum class external : uint8_t { no, tel, sip };
    uint16_t id = 0;
    std::string name;
    std::string num;
    std::string dsp;
    external ext = external::no;
    bool presence = false; // the user wants to see the contact's presence
    bool dialog = false;   // the user wants to see the contact's calls

    bool layout(record_io& io);
    bool operator==(const contact_record&) const = default;
};

struct profile_record {
    static constexpr char element_name[] = "profile";

    uint16_t id = 0;
    std::string name;
    std::vector<contact_record> contacts;

    bool layout(record_io& io);
    bool operator==(const profile_record&) const = default;
};

// The facts about a user that a watcher may see.
namespace pbx_right {
enum : uint32_t { activity = 1, dialog = 2, ids = 4, online = 8, on_the_phone = 0x10, note = 0x20 };
}

struct allow_record {
    static constexpr char element_name[] = "allow";

    std::string name;
    bool group = false;
    uint32_t rights = 0;

    // The stored form has "_online" if that right is missing; a listing has "online" if it is
    // granted.
    void write_listing(xml_body_node parent) const;
    bool layout(record_io& io);
    bool operator==(const allow_record&) const = default;
};

struct presence_record {
    static constexpr char element_name[] = "presence";

    std::string contact; // "tel:" and "im:" stand for the user's phones and chats
    presence::status status = presence::unset;
    presence::activity activity = presence::none;
    std::string note;

    bool layout(record_io& io);
    bool operator==(const presence_record&) const = default;
};

struct wakeup_record {
    static constexpr char element_name[] = "wakeup";

    std::optional<uint8_t> hour;
    std::optional<uint8_t> minute;
    std::optional<uint8_t> second;
    party_record target; // called when the user answers
    uint32_t retry = 0;
    bool mult = false; // every day, not just once
    bool_condition condition;

    uint32_t time_key() const; // seconds since midnight; unset parts count as 0
    bool layout(record_io& io);
    bool operator==(const wakeup_record&) const = default;
};

} // namespace tarv_os
