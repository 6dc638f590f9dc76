#include "common/pbx/legs/pbx_intercept.h"

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/voip/signaling.h"

namespace tarv_os {

void pbx_intercept::remove() {
    if (leg_)
        retire(leg_->intercepts().take(*this));
}

void pbx_intercept::rehome(pbx_connector_api& to) {
    if (leg_)
        to.intercepts().add(leg_->intercepts().take(*this));
}

void intercept_chain::add(std::unique_ptr<pbx_intercept> added, const pbx_intercept* before) {
    added->leg_ = &leg_;
    all_.insert(std::ranges::find(all_, before, &std::unique_ptr<pbx_intercept>::get),
                std::move(added));
    if (leg_.retired())
        end();
}

std::unique_ptr<pbx_intercept> intercept_chain::take(pbx_intercept& taken) {
    const auto place = std::ranges::find(all_, &taken, &std::unique_ptr<pbx_intercept>::get);
    if (place == all_.end())
        return nullptr;
    std::unique_ptr<pbx_intercept> owned = std::move(*place);
    all_.erase(place);
    owned->leg_ = nullptr;
    return owned;
}

void intercept_chain::end() {
    while (!all_.empty()) {
        pbx_intercept& first = *all_.front();
        first.remove();
        first.leg_ended(leg_);
    }
}

std::vector<pbx_intercept*> intercept_chain::present() const {
    std::vector<pbx_intercept*> copy(all_.size());
    std::ranges::transform(all_, copy.begin(), &std::unique_ptr<pbx_intercept>::get);
    return copy;
}

bool intercept_chain::divert_request(pbx_intercept::divert_reason reason) {
    return std::ranges::any_of(present(), [&](pbx_intercept* each) {
        return each->leg_ == &leg_ && each->divert_request(reason);
    });
}

bool intercept_chain::pass(event& e, bool (pbx_intercept::*hook)(event&)) {
    for (pbx_intercept* each : present())
        if (each->leg_ == &leg_ && !(each->*hook)(e))
            return false;
    if (!empty())
        show_contents(e);
    return true;
}

void intercept_chain::show_contents(event& e) {
    if (const packet_list* facilities = sig_facilities_of(e))
        for (const event& facility : fty_packets_to_events(*facilities))
            notify(&pbx_intercept::fty_notify, facility);
    if (const octets* user_user = sig_user_user_of(e); user_user && !user_user->empty())
        notify(&pbx_intercept::uui_notify, *user_user);
}

} // namespace tarv_os
