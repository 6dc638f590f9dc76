// The codes that people dial to switch features, such as *21*NUMBER#.
//
// The engine has three classes, from which a module derives its own: this table, one dtmffty_ep for
// each user, and one dtmffty_call for each call of the user. An endpoint owns the features that
// have a state: forwarding, message waiting and call completion.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/enum_words.h"
#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

struct config_lines;

// In the order in which their codes are tried. A name that ends in 0 switches the feature off.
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
    bool incomplete = false;             // the digits are only the beginning of its code
    std::vector<std::string> parameters; // those that are complete

    std::string parameter(size_t n) const { return n < parameters.size() ? parameters[n] : ""; }
};

// In a code, "$" is a parameter that ends at the next character of the code, and "$(2)" one of two
// characters. The code "." is off until the next configuration, one that begins with "!" for good.
class dtmffty_cfg {
public:
    dtmffty_cfg();

    // Reads one option for each feature, such as "/cfu *21*$#". With `first`, the letters S and I
    // in the third argument enable service URIs with soft keys, and interception.
    enum class configured : uint8_t { again, first };
    void configure(configured when, arguments args);
    void disable_all(); // except logout

    // The first feature whose code the digits complete, or still could.
    std::optional<feature_match> match(std::string_view digits) const;
    const std::string& code(feature which) const { return codes_[static_cast<size_t>(which)]; }

    void form_option(arguments field, config_lines& lines) const; // its name, and its value
    packet write_xml() const;

    // Modes 1 and 3 ask mwi_interrogate() for waiting messages, 2 and 4 the user's own number, 5
    // and 6 nobody. Modes 1, 2 and 5 store mwi_notify() with the count, the others the user's own
    // number.
    virtual unsigned mwi_mode() const { return 0; }
    virtual std::string mwi_interrogate() const { return {}; }
    virtual std::string mwi_notify() const { return {}; }
    virtual bool display_disabled() const { return true; }
    virtual bool remotecc() const { return false; }         // the network accepts soft key events
    virtual std::string service_uris() const { return {}; } // comma-separated lists
    virtual std::string softkeys() const { return {}; }
    virtual bool logout_pin() const { return true; }
    virtual serial& owner() = 0; // the calls belong to its module

protected:
    ~dtmffty_cfg() = default;

private:
    std::array<std::string, feature_count> codes_;
    std::string letters_; // given in the configuration
};

} // namespace tarv_os
