#include "common/dect/master/handsets/idle_displays.h"

#include "common/dect/dect_text.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

constexpr uint32_t transmission_delay = 100;

// Delays the transmission of an idle text, so that several changes are sent only once.
class dectmaster_idle_display_pending {
public:
    MEM_CLASS(dectmaster_idle_display_pending, "dectmaster_idle_display_pending")
    dectmaster_idle_display_pending(serial& master, std::function<void()> expired)
        : timer_(master, std::move(expired), transmission_delay) {}

private:
    callback_timer timer_;
};

idle_displays::idle_displays(master_context& master) : master_(master) {}

idle_displays::~idle_displays() = default;

// ---- The texts of a handset

void idle_displays::set(dectmaster_ep& endpoint, uint8_t key, text shown) {
    if (!shown || endpoint.ipei().empty())
        return;
    by_key& texts = texts_[endpoint.ipei()];
    const auto [at, is_new] = texts.try_emplace(key, shown);
    if (!is_new && at->second == shown)
        return;
    at->second = std::move(shown);
    if (!is_new || at == texts.begin())
        transmit(endpoint.ipei());
}

void idle_displays::clear(dectmaster_ep& endpoint, uint8_t key) {
    if (endpoint.ipei().empty())
        return;
    texts_[endpoint.ipei()].erase(key);
    transmit(endpoint.ipei());
}

void idle_displays::forget(const std::string& ipei) {
    texts_.erase(ipei);
}

void idle_displays::set_not_registered(dectmaster_ep& endpoint) {
    const uint8_t language = master_.locations.language_of(endpoint.ipei());
    set(endpoint, key_not_registered, dect_text(language, dect_text_id::pbx_out_of_service));
}

// ---- Transmission

void idle_displays::transmit(const std::string& ipei, context_t radio) {
    pending_[ipei] = std::make_unique<dectmaster_idle_display_pending>(
        master_.self, [this, ipei, radio] { send(ipei, radio); });
}

void idle_displays::send(const std::string& ipei, context_t radio) {
    pending_.erase(ipei);
    const dectendpoint* handset = master_.users.handsets().find(ipei);
    const bool everywhere = master_.users.settings().idle_display_update;
    if (!handset || !master_.endpoints.find(ipei) ||
        (!master_.role.mobility_member() && !everywhere))
        return;
    const by_key& texts = texts_[ipei];
    const idle_display_message message{.ipei = ipei,
                                       .shown = texts.empty() ? handset->display_name
                                                              : texts.begin()->second.c_str()};

    const std::vector<context_t> one{radio};
    const std::vector<context_t>& radios = radio ? one : master_.locations.radios_of(ipei);
    for (const context_t each : radios)
        if (const dectmaster_reg* there = master_.radios.find_handle(each))
            master_.radios.send(*there, message);
    if (radios.empty() && everywhere)
        master_.radios.send_to_all(message);
}

} // namespace tarv_os
