// Cipher key indexes reserved for handsets, each for half a minute.
#pragma once

#include "common/os/timer.h"

#include <map>
#include <string>

namespace tarv_os {

class dectmaster_cki_reservation;
struct master_context;

class cki_reservations {
public:
    explicit cki_reservations(master_context& master);
    ~cki_reservations();

    std::string reserve(std::string_view ipei); // empty when no index is free
    void cancel(const std::string& cki);

private:
    bool is_taken(const std::string& cki) const;

    master_context& master_;
    std::map<std::string, std::unique_ptr<dectmaster_cki_reservation>> by_cki_;
};

} // namespace tarv_os
