#include "common/dect/users/handsets/anonymous_store.h"

#include "common/lib/str.h"
#include "common/os/vars.h"

namespace tarv_os {

constexpr char subscriptions[] = "GW-DECT/PP";
constexpr char times[] = "GW-DECT/TS";

static octets take_bytes(std::string_view& rest) {
    std::vector<uint8_t> bytes(rest.size() / 2);
    const size_t size = str::hex_to_bytes(str::take_until(rest, ","), bytes);
    return size ? octets(bytes.data(), size) : octets();
}

std::vector<stored_handset> read_anonymous_handsets() {
    std::vector<stored_handset> all;
    if (!the_vars)
        return all;
    const std::string prefix = std::string(subscriptions) + "/";
    std::optional<vars_record> record = the_vars->read_next_left(subscriptions, nullptr);
    while (record && record->name.view().starts_with(prefix)) {
        stored_handset stored;
        users_subscription& handset = stored.agreed;
        handset.ipei = record->name.view().substr(prefix.size());
        std::string_view value = record->str();
        handset.subscription = take_bytes(value);
        handset.cki = str::take_until(value, ",");
        handset.cipher_key = take_bytes(value);
        if (const auto time = the_vars->read(times, handset.ipei.c_str()))
            stored.time = std::strtoull(std::string(time->str()).c_str(), nullptr, 10);
        record = the_vars->read_next_left(subscriptions, handset.ipei.c_str());
        all.push_back(std::move(stored));
    }
    return all;
}

bool store_anonymous(const dectendpoint& handset) {
    if (!the_vars)
        return true;
    std::string value = lib_string("%H", handset.subscription);
    if (!handset.cipher_key.empty())
        value = lib_string("%s,%s,%H", value, handset.cki, handset.cipher_key);
    const char* const ipei = handset.ipei.c_str();
    const bool stored = the_vars->create(subscriptions, ipei, -1, value, vars_type::password);
    if (stored && handset.time_stamp())
        return the_vars->create(times, ipei, -1, std::to_string(handset.time_stamp()),
                                vars_type::text);
    the_vars->remove(times, ipei);
    return stored;
}

void forget_anonymous(std::string_view ipei) {
    if (!the_vars)
        return;
    const std::string key(ipei);
    the_vars->remove(subscriptions, key.c_str());
    the_vars->remove(times, key.c_str());
}

bool anonymous_store_is_full() {
    constexpr char trial[] = "test";
    if (!the_vars)
        return false;
    if (!the_vars->create(subscriptions, trial, -1, byte_view(trial), vars_type::text))
        return true;
    the_vars->remove(subscriptions, trial);
    return false;
}

} // namespace tarv_os
