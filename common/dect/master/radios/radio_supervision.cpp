#include "common/dect/master/radios/radio_supervision.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/radios/radio_table.h"

namespace tarv_os {

constexpr size_t most_fixed_radios = 2100;
constexpr uint32_t ticks_to_come = 9000; // time for radios to register: three minutes
constexpr uint32_t ticks_after_start = 15000;

radio_supervision::radio_supervision(master_context& master)
    : master_(master), timer_(
                           master.self, [this] { time_over(); }, ticks_after_start) {}

void radio_supervision::changed(const dectmaster_reg& radio) {
    changed_.insert(radio.name());
}

void radio_supervision::time_over() {
    waits_for_radios_ = false;
    check();
}

void radio_supervision::check_later() {
    if (!timer_.running())
        timer_.start(ticks_to_come);
}

void radio_supervision::restart_grace_period() {
    waits_for_radios_ = true;
    check_later();
}

// Checks only the radios that have changed, or all of them after a change of the master's role.
void radio_supervision::check() {
    if (waits_for_radios_)
        return;
    timer_.stop();
    if (!master_.log.connected())
        return;
    const std::set<std::string> changed = std::exchange(changed_, {});
    if (std::exchange(was_acting_, master_.role.acting()) != master_.role.acting()) {
        for (const auto& [name, radio] : master_.radios.all())
            check(*radio);
        return;
    }
    for (const std::string& name : changed)
        if (const dectmaster_reg* radio = master_.radios.find(name))
            check(*radio);
}

void radio_supervision::check(const dectmaster_reg& radio) {
    const std::string_view name = radio.name();
    if (radio.registered() || name == "STANDBY" || !master_.role.acting())
        return forget(radio);
    master_alarm& missing = missing_.try_emplace(radio.name(), 0x30204).first->second;
    missing.raise(master_.log, lib_string("Registration of radio %s is missed.", name),
                  lib_string("%s: %s", master_.name, name));
}

void radio_supervision::forget(const dectmaster_reg& radio) {
    changed_.erase(radio.name());
    if (auto missing = missing_.extract(radio.name()))
        missing.mapped().clear(master_.log);
}

bool radio_supervision::list_is_full() const {
    return master_.radios.fixed_count() >= most_fixed_radios;
}

bool radio_supervision::too_many_unconfigured() const {
    return master_.radios.fixed_count() + master_.radios.unconfigured_count() >= most_fixed_radios;
}

void radio_supervision::check_limit() {
    if (list_is_full())
        limit_.raise(master_.log, "Limit of static radios is reached.", master_.name);
    else
        limit_.clear(master_.log);
}

} // namespace tarv_os
