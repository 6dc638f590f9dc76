// A map matches the beginning of a number and rewrites it. A route consists of maps, which may have
// further maps for the calling number. Interfaces have maps for the numbers that pass through them.
//
//     0->49:name:uui,,CGPN-MAPS,text,GW1,flags,counter,limit,dial-timeout
#pragma once

#include "common/lib/format_value.h"
#include "common/os/kernel.h"
#include "common/voip/party.h"

#include <memory>
#include <optional>

namespace tarv_os {

struct map_destination {
    enum class kind : uint8_t {
        none,
        map,     // no destination: only rewrites the number for the next maps
        reverse, // "TRY": the map is used only for reverse mapping
        reroute, // "RERT": like `map` with the flag `final`
        disc,
        interface
    };
    kind is = kind::none;
    id8 id{};

    // Returns the destination at the beginning of the text, and removes it. A name that begins with
    // "MAP", "TRY", "RERT" or "DISC" isn't an interface.
    static map_destination take(std::string_view& text);
    static map_destination of(const id8& interface) { return {kind::interface, interface}; }
    std::string text() const;
    friend bool operator==(const map_destination&, const map_destination&) = default;
};

enum class map_flag : char {
    enblock = 'b', // digits are collected up to a "#" or a pause
    deflect = 'd', // a partial rerouting is converted to a call deflection
    final = 'f',
    keep_hash = 'h',
    interpret = 'i', // facilities are translated between the legs
    by_diverting = 'l',
    stop = 'm',
    not_reversed = 'n',
    preempts = 'p', // an emergency call: releases another call if the interface is full
    verify_cgpn = 'v',
    wrong_number_ends = 'w',
    disabled = 'x',
};

class map_flags {
public:
    void set_letters(std::string_view letters); // ignores unknown letters
    bool has(map_flag flag) const { return has_letter(static_cast<char>(flag)); }
    std::string letters(std::string_view order) const; // the flags that are set

private:
    bool has_letter(char letter) const { return bits_ >> (letter - 'a') & 1; }
    uint32_t bits_ = 0;
};

struct gk_map;
using gk_map_list = std::vector<std::unique_ptr<gk_map>>;

struct gk_map {
    MEM_CLASS(gk_map, "gk_map")
    static constexpr uint16_t default_dial_timeout = 4 * ticks_per_second;
    static constexpr size_t max_counter_name = 31;

    std::string in;     // digits to match; "." and "?" match any digit
    bool whole = false; // removes the digits after `in`
    std::string out;
    ucs2_text name;

    // Members used only in maps of interfaces
    std::optional<uint8_t> ton; // type of number, as in octet 3 of Q.931
    std::optional<uint8_t> plan;

    // Members used only in maps for calling numbers
    bool restrict_clear = false; // matches only a restricted number
    bool restrict_set = false;
    std::optional<uint8_t> screening;

    // Members used only in maps of routes
    uint16_t id = 0;
    std::optional<std::string> caret; // digits sent after the answer, before the remaining ones
    std::string uui;
    gk_map_list cgpn_maps;
    std::string text; // URL-encoded
    map_destination dst;
    std::string dst_name;
    uint32_t cause = 0;
    map_flags flags;
    std::string counter;
    uint16_t limit = 0;
    uint16_t dial_timeout = default_dial_timeout;
    uint64_t shadow = 0; // sources (a bit each) whose calls match an earlier map with the same `in`

    // Reads a map. There are no errors: an unexpected character ends an element. Maps of interfaces
    // have no destination.
    static std::unique_ptr<gk_map> read(std::string_view text, map_destination dst = {},
                                        uint32_t cause = 0);
    std::string in_text() const { return whole ? in + '!' : in; }
    std::string out_text() const { return caret ? out + '^' + *caret : out; }
    std::string route_text(const std::optional<std::string>& other_cgpn_maps = {}) const;
    std::string cgpn_maps_text() const;
    static std::string cgpn_name_text(const ucs2_text& name);
    std::string ton_text() const; // letter for the type of number, or ""
    std::string plan_text() const;
};

// Returns a name in Latin-1, or in UTF-8 if Latin-1 can't represent it.
std::string latin1_or_utf8(const ucs2_text& name);

} // namespace tarv_os
