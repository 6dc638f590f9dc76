// The texts that handsets show while they are idle.
#pragma once

#include "common/os/counted_as.h"
#include "common/os/event.h"

#include <map>
#include <memory>
#include <string>

namespace tarv_os {

class dectmaster_ep;
class dectmaster_idle_display_pending;
struct master_context;

enum idle_display_key : uint8_t { key_not_registered = 2, key_name = 8 };

class idle_displays {
public:
    explicit idle_displays(master_context& master);
    ~idle_displays();

    // A handset can have several texts, and shows the one with the smallest key.
    void set(dectmaster_ep& endpoint, uint8_t key, text shown);
    void clear(dectmaster_ep& endpoint, uint8_t key);
    // Shows that the PBX is out of service, in the handset's language.
    void set_not_registered(dectmaster_ep& endpoint);
    void forget(const std::string& ipei);

    // Sends the handset's text after two seconds to that radio. With `radio` 0, sends it to all
    // radios of the handset.
    void transmit(const std::string& ipei, context_t radio = 0);

private:
    using by_key =
        std::map<uint8_t, text, std::less<>,
                 counted_as<"dectmaster_idle_display_element", std::pair<const uint8_t, text>>>;

    void send(const std::string& ipei, context_t radio);

    master_context& master_;
    std::map<std::string, by_key> texts_;                                             // by IPEI
    std::map<std::string, std::unique_ptr<dectmaster_idle_display_pending>> pending_; // by IPEI
};

} // namespace tarv_os
