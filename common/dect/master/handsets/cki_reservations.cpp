#include "common/dect/master/handsets/cki_reservations.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_cki_reservation {};

cki_reservations::cki_reservations(master_context& master) : master_(master) {}

cki_reservations::~cki_reservations() {}

std::string cki_reservations::reserve(const std::string&) {
    return {};
}

void cki_reservations::cancel(const std::string&) {}

void cki_reservations::closed(serial*) {}

} // namespace tarv_os
