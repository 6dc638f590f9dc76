// The smaller things that the directory stores with a user, each as one XML element. They are plain
// values; an empty text stands for none.
//
// read_xml takes the element itself and accepts anything; write_xml adds the element to a parent.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/voip/fty/fty_party.h"

#include <optional>
#include <string>
#include <vector>

namespace tarv_os {

class xml_body_element;
class xml_body_node;

// A switch by a boolean object.
struct bool_condition {
    std::string name; // none: always on
    bool inverted = false;

    bool holds(bool value_of_the_object) const {
        return name.empty() || value_of_the_object != inverted;
    }
    static bool_condition read_xml(xml_body_element element); // attributes of another's element
    void write_xml(xml_body_node element) const;
    bool operator==(const bool_condition&) const = default;
};

// Whom to call, by number or by name.
struct party_record {
    std::string e164;
    std::string h323;

    static party_record of(const sig_party& party);
    sig_party party() const;
    bool empty() const { return e164.empty() && h323.empty(); }
    static party_record read_xml(xml_body_element element); // attributes of another's element
    void write_xml(xml_body_node element) const;
    bool operator==(const party_record&) const = default;
};

// <grp>
struct membership_record {
    enum class dynamic : uint8_t { none, in, out };
    std::string name;
    bool active = false; // he sees the calls of the other members
    dynamic dyn = dynamic::none;

    static membership_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const membership_record&) const = default;
};

// <cd>: a rule of call diversion.
struct diversion_record {
    enum class kind : uint8_t { cfu, cfb, cfnr, unknown };
    struct source {
        party_record party; // a number stands for all that begin with it
        std::optional<bool> external;
        bool operator==(const source&) const = default;
    };
    enum class source_rule : uint8_t { any, only, all_but }; // <src type="do">, "dont"

    kind type = kind::cfu;
    bool_condition condition;
    party_record target;
    source_rule callers = source_rule::any;
    std::vector<source> sources;

    bool is_unconditional() const { return condition.name.empty() && callers == source_rule::any; }
    bool applies_to(const sig_party& caller, bool is_external) const; // the condition aside
    static diversion_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const diversion_record&) const = default;
};

// <fork>: what rings beside the user's phones.
struct fork_record {
    party_record target;
    std::string mobility; // the object that places the call
    bool_condition condition;
    uint32_t delay = 0; // seconds, as are min and max
    std::string hw;
    bool off = false;
    bool cw = false; // call waiting
    uint32_t min = 0;
    uint32_t max = 0;
    bool gsm = false;

    static fork_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const fork_record&) const = default;
};

// <device>
struct device_record {
    // The PBX itself registers for the device.
    struct registration {
        std::string voip; // the name of the interface
        ip_addr prim;
        ip_addr alt;
        bool media_relay = false;
        std::string coder; // "-", "G711A", "G711u" or "G729"
        std::string gk_id;
        bool operator==(const registration&) const = default;
    };

    std::string hw;
    std::string text;
    bool admin = false; // it registers with the PBX's password
    bool tls = false;
    bool no_mob = false;
    bool no_filter = false;
    std::optional<registration> reg;

    static device_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const device_record&) const = default;
};

// <c>
struct contact_record {
    enum class external : uint8_t { no, tel, sip };
    uint16_t id = 0;
    std::string name;
    std::string num;
    std::string dsp;
    external ext = external::no;
    bool presence = false; // what the user wants to see of him
    bool dialog = false;

    static contact_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const contact_record&) const = default;
};

// <profile>: a list of contacts.
struct profile_record {
    uint16_t id = 0;
    std::string name;
    std::vector<contact_record> contacts;

    static profile_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const profile_record&) const = default;
};

// What a watcher may see of a user.
namespace pbx_right {
enum : uint32_t { activity = 1, dialog = 2, ids = 4, online = 8, on_the_phone = 0x10, note = 0x20 };
}

// <allow>
struct allow_record {
    std::string name;
    bool group = false;
    uint32_t rights = 0;

    static allow_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const; // as stored: "_online" where that right is missing
    void write_listing(xml_body_node parent) const; // "online" where it is there
    bool operator==(const allow_record&) const = default;
};

// <presence>
struct presence_record {
    std::string contact; // "tel:" and "im:" stand for the user's phones and his chat sessions
    presence::status status = presence::unset;
    presence::activity activity = presence::none;
    std::string note;

    static presence_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const presence_record&) const = default;
};

// <wakeup>
struct wakeup_record {
    std::optional<uint8_t> hour;
    std::optional<uint8_t> minute;
    std::optional<uint8_t> second;
    party_record target; // is joined with the user when he answers
    uint32_t retry = 0;
    bool mult = false; // every day, not just once
    bool_condition condition;

    uint32_t time_key() const; // seconds of the day; what is unset counts as 0
    static wakeup_record read_xml(xml_body_element element);
    void write_xml(xml_body_node parent) const;
    bool operator==(const wakeup_record&) const = default;
};

} // namespace tarv_os
