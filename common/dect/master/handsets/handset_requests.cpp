#include "common/dect/master/handsets/handset_requests.h"

namespace tarv_os {

void handset_requests::request(dectmaster_reg&, const radio_request&) {}

void handset_requests::cipher_index(dectmaster_reg&, const cki_request&) {}

void handset_requests::cancel_cipher_index(const cki_cancel&) {}

} // namespace tarv_os
