// Requests from radios for access rights and cipher keys of handsets that they don't know.
#pragma once

#include "common/dect/protocol/radio_messages.h"

namespace tarv_os {

class dectmaster_reg;
struct master_context;

class handset_requests {
public:
    explicit handset_requests(master_context& master) : master_(master) {}

    void request(dectmaster_reg& radio, const radio_request& wanted);
    void cipher_index(dectmaster_reg& radio, const cki_request& wanted);
    void cancel_cipher_index(const cki_cancel& promised);

private:
    void forward(dectmaster_reg& radio, const radio_request& wanted);
    bool gives_out_indexes() const; // true if this master assigns them instead of a mobility master

    master_context& master_;
};

} // namespace tarv_os
