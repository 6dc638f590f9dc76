#include "common/dect/master/handsets/handset_requests.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/cki_reservations.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/radios/radio_table.h"

namespace tarv_os {

// ---- Access rights and cipher keys

void handset_requests::request(dectmaster_reg& radio, const radio_request& wanted) {
    if (wanted.ipei) {
        if (std::optional<dect_message> answer = master_.users.handset_response(wanted))
            master_.radios.send(radio, std::move(*answer));
        else
            forward(radio, wanted);
    }
    if (wanted.id && master_.mobility.is_up())
        master_.mobility.send(
            mobility_master_request{.id = wanted.id.c_str(), .radio = radio.name()});
}

void handset_requests::forward(dectmaster_reg& radio, const radio_request& wanted) {
    const std::string ipei = wanted.ipei.c_str();
    const bool may_subscribe = wanted.ar_request && !wanted.ck_request &&
                               master_.users.roles().master &&
                               master_.users.settings().ac_mode == dect_ac_mode::system;
    if (!master_.mobility.exists() && may_subscribe)
        master_.users.subscriptions().update_subscription({.ipei = ipei}, radio.handle());
    else if (master_.mobility.is_up())
        master_.mobility.send(mobility_handset_request{.ipei = ipei,
                                                       .radio = radio.name(),
                                                       .ar_request = wanted.ar_request,
                                                       .ck_request = wanted.ck_request});
    else
        master_.radios.send(radio, handset_reject{{ipei}});
}

// ---- Cipher key indexes

bool handset_requests::gives_out_indexes() const {
    return !master_.mobility.exists() && master_.users.roles().master &&
           master_.users.settings().early_encryption();
}

void handset_requests::cipher_index(dectmaster_reg& radio, const cki_request& wanted) {
    constexpr char no_cki[] = "0001";
    const dectendpoint* handset = master_.users.handsets().find(wanted.ipei);
    cki_answer answer{.ipei = wanted.ipei};
    if (wanted.test_request && handset && !handset->is_subscription_confirmed()) {
        answer.error = "no_index";
    } else if (handset && !handset->cki.empty() && handset->cki != no_cki) {
        answer.index = handset->cki;
        answer.error = "reused_index";
    } else if (master_.mobility.is_up()) {
        return master_.mobility.send(
            mobility_cki_request{.ipei = wanted.ipei, .radio = radio.name()});
    } else if (gives_out_indexes()) {
        if (const std::string cki = master_.reservations.reserve(wanted.ipei); !cki.empty())
            answer.index = cki;
        else
            answer.error = "no_index";
    } else {
        answer.error = "reject_index";
    }
    master_.radios.send(radio, std::move(answer));
}

void handset_requests::cancel_cipher_index(const cki_cancel& promised) {
    if (gives_out_indexes())
        master_.reservations.cancel(promised.cki);
    else if (master_.mobility.is_up())
        master_.mobility.send(mobility_cki_cancel{.ipei = promised.ipei, .cki = promised.cki});
}

} // namespace tarv_os
