// The radios at which handsets are located, and the features that they report.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/protocol/radio_messages.h"
#include "common/os/counted_as.h"

#include <map>
#include <set>

namespace tarv_os {

class dectmaster_location_upd;
class dectmaster_reg;

// Keeps the data of a handset as long as the handset has an endpoint.
class handset_locations {
public:
    explicit handset_locations(master_context& master);
    ~handset_locations();

    // An unknown handset has no radios and no features.
    const std::vector<context_t>& radios_of(std::string_view ipei) const; // handles of the radios
    const handset_features& features_of(std::string_view ipei) const;
    // Language of the handset, or the system's default.
    uint8_t language_of(std::string_view ipei) const;

    // ---- Messages from a radio, which gets the answers

    // The radio has reported where a handset is (messages "lu", "lr" and "lp").
    void reported(dectmaster_reg& radio, const handset_location& where);
    void given_up(dectmaster_reg& radio, const std::string& ipei);
    void cancel_confirmed(dectmaster_reg& radio, const std::string& ipei);

    // Treats a call from the handset as a location update. In trunk mode with a WEX PBX, the
    // handset's location is also sent to the PBX again.
    void called(dectmaster_reg& radio, const std::string& ipei);

    // ---- Requests from other parts of the master

    // Call after a handover of the handset to that radio.
    void refresh(dectmaster_ep& endpoint, dectmaster_reg& radio);
    // Asks all radios of the handset to release it (message "lc").
    void cancel(const std::string& ipei, const char* error = nullptr);
    void radio_gone(context_t handle);
    void forget(const std::string& ipei);

private:
    enum class repeated : bool { no, yes };

    void update(dectmaster_reg& radio, const handset_location& where, repeated again);
    void register_at(dectmaster_reg& radio, const handset_location& where);
    void complete(dectmaster_reg& radio, const handset_location& where);

    enum class place : bool { last, first }; // in the order of the handset's radios
    void add(const std::string& ipei, context_t radio, place at = place::last);
    bool remove(const std::string& ipei, context_t radio); // true if the handset was at that radio
    enum class roams : bool { no, yes };                   // whether the handset was located before
    void confirm(const std::string& ipei, const dectmaster_reg& radio, roams how);
    void register_over_trunk(dectmaster_ep& endpoint, repeated again);
    void store_features(dectmaster_ep& endpoint, const handset_location& where);
    void move_calls(dectmaster_ep& endpoint, context_t radio);
    // Removes the handset from the radio. True if it was located there or was moving there, and
    // isn't moving to another radio.
    bool leave(dectmaster_ep& endpoint, context_t radio);
    void old_radio_confirmed(dectmaster_ep& endpoint);
    void old_radio_timed_out(const std::string& ipei);
    void new_radio_gone(const std::string& ipei);
    void unregister_unless_forwarded(dectmaster_ep& endpoint);

    struct known_handset {
        std::vector<context_t> radios;
        handset_features features;
        bool has_only_called = false; // located by a call, not by the report of a radio
    };
    const known_handset& find(std::string_view ipei) const;

    using ipeis =
        std::set<std::string, std::less<>, counted_as<"dectmaster_location_element", std::string>>;

    master_context& master_;
    std::map<std::string, known_handset, std::less<>> handsets_; // by IPEI
    std::map<context_t, ipeis> at_radio_;
    // Handsets that have appeared at a new radio while the old radio hasn't released them yet, by
    // IPEI.
    std::map<std::string, std::unique_ptr<dectmaster_location_upd>> moves_;
};

} // namespace tarv_os
