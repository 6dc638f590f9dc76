#include "common/media/t30/t30.h"

namespace tarv_os {

t30::t30(t30_user& user, fax_document& document, const char* name, role role, bool trace)
    : serial(name, 0, trace), user_(user), document_(document), role_(role), trace_(trace, "t30: "),
      capabilities_(role.ecm_allowed, trace_), g1_(*this, raising(input::g1)),
      g2_(*this, raising(input::g2)), cng_timer_(*this, [this] { on_cng_timer(); }),
      transmitter_(*this, *this, trace_), t0_(*this, raising(input::t0)),
      t1_(*this, raising(input::t1)), t2_(*this, raising(input::t2)),
      t4_(*this, raising(input::t4)), t5_(*this, raising(input::t5)) {
    trace_("%s %s.", role.called ? "called" : "calling", role.receives ? "receive" : "transmit");
    raise(input::start);
}

void t30::set_subscriber_id(std::string_view text) {
    identities_.local = t30_identity_of(text);
    trace_("Subscriber id: \"%s\"", identities_.local);
}

std::function<void()> t30::raising(input expired) {
    return [this, expired] { raise(expired); };
}

void t30::raise(const t30_event& e) {
    trace_("State %s: %s.", states_[0]->name, t30_name(e.kind));
    run(e);
}

// If the handler returns true, it may have deleted this object.
bool t30::run(const t30_event& e) {
    if (!(this->*states_[0]->handle)(e))
        trace_("State %s: %s ignored.", states_[0]->name, t30_name(e.kind));
    return true;
}

bool t30::go(const state& next, const t30_event& e) {
    trace_("State %s -> state %s: %s.", states_[0]->name, next.name, t30_name(e.kind));
    states_ = {&next, states_[0], states_[1]};
    ++changes_;
    return run(e);
}

bool t30::go_back(const t30_event& e) {
    trace_("State %s <- state %s: %s.", states_[1]->name, states_[0]->name, t30_name(e.kind));
    states_ = {states_[1], states_[2], &node_b};
    ++changes_;
    return run(e);
}

bool t30::stay(callback_timer& timer, uint32_t ticks) {
    timer.start(ticks);
    return true;
}

// Reports to the user. While a document is being sent or received, reports each page only once.
void t30::report(fax_status status, fax_cause cause, std::string text) {
    const uint32_t page_before = report_.page;
    report_ = {status, cause, std::move(text), 0, 0, identities_.remote};
    const auto count_pages = [this](const auto& coder) {
        if (!coder)
            return;
        report_.page = coder->pages_done() + 1;
        report_.pages = coder->page_count();
    };
    count_pages(pages_out_);
    count_pages(pages_in_);
    const bool under_way = status == fax_status::transmitting || status == fax_status::receiving;
    if (!under_way || report_.page != page_before)
        user_.fax_progress(report_);
}

bool t30::abort(fax_cause cause, const char* text, const state& next) {
    const bool error = cause >= fax_cause::file_type; // another attempt would fail, too
    report(error ? fax_status::error : fax_status::aborted, cause, text);
    return go(next);
}

bool t30::unexpected(const t30_event& e, const state& next) {
    if (!e.is_frame())
        return false;
    const char *name = t30_name(e.kind), *here = states_[0]->name;
    trace_("State %s: %s unexpected.", here, name);
    return abort(fax_cause::protocol,
                 lib_string("unexpected event %s in state %s", name, here).c_str(), next);
}

} // namespace tarv_os
