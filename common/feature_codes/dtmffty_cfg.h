// The codes that people dial to switch features, such as *21*NUMBER#.
//
// A module that supports codes derives its own classes from three: this table of codes, dtmffty_ep
// for each user, and dtmffty_call for each call of a user. The dtmffty_ep owns the features with a
// state: forwarding, message waiting and call completion.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/enum_words.h"
#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

struct config_lines;

// Codes are tried in this order. A name that ends in 0 switches a feature off.
enum class feature : uint8_t {
    // clang-format off
    cfu, cfu0, cfnr, cfnr0, cfb, cfb0, pin, lock, lock0, dnd, dnd0, dnd_int, dnd_int0, dnd_ext,
    dnd_ext0, cw, cw0, clr, pick_grp, pick_dir, park, park0, park_to, park_to0, grp, grp0, cc, cc0,
    mwi0, logout, nclir, nclir0, clir, clir0, suri, suria, ic, ic0, softkey,
    // clang-format on
};
constexpr size_t feature_count = enum_size<feature>();

struct feature_match {
    feature which = feature::cfu;
    bool incomplete = false;             // more digits are needed to complete the code
    std::vector<std::string> parameters; // only parameters that were dialled completely

    std::string parameter(size_t n) const { return n < parameters.size() ? parameters[n] : ""; }
};

// The number of a user's mailbox: the user's own, or one that is fixed for all users.
struct mailbox_number {
    enum class kind : uint8_t { none, of_user, fixed } is = kind::none;
    std::string fixed = {};
};

// In a code, "$" stands for a parameter that ends before the next character of the code, and "$(2)"
// for a parameter of two characters. A feature with the code "." is disabled until the table is
// configured again, and a feature whose code begins with "!" until it is given another code.
class dtmffty_cfg {
public:
    dtmffty_cfg();

    // Reads one option for each feature, such as "/cfu *21*$#". With `first`, the letters S and I
    // in the third argument enable service URIs with soft keys, and interception.
    enum class configured : uint8_t { again, first };
    void configure(configured when, arguments args);
    void disable_all(); // disables all codes except logout

    // Returns the first feature whose code matches the digits, or may match with more digits.
    std::optional<feature_match> match(std::string_view digits) const;
    const std::string& code(feature which) const { return codes_[static_cast<size_t>(which)]; }

    // `field` holds the name and value of a form field.
    void form_option(arguments field, config_lines& lines) const;
    packet write_xml() const;

    // The number that is asked for waiting messages, and the one under which their count is stored.
    virtual mailbox_number asked_mailbox() const { return {}; }
    virtual mailbox_number notified_mailbox() const { return {}; }
    virtual bool display_disabled() const { return true; }
    virtual bool remotecc() const { return false; } // the network accepts soft key events
    // URIs separated by commas; a key selects one.
    virtual std::string service_uris() const { return {}; }
    virtual std::string softkeys() const { return {}; }
    virtual bool logout_pin() const { return true; }
    virtual serial& owner() = 0; // the module that owns the calls

protected:
    ~dtmffty_cfg() = default;

private:
    std::array<std::string, feature_count> codes_;
    std::string letters_; // letters from the configuration, which enable some features
};

} // namespace tarv_os
