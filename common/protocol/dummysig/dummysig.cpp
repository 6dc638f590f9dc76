#include "common/protocol/dummysig/dummysig.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "common/protocol/dummysig/dummysig_soap.h"

#include <algorithm>

namespace tarv_os {

// ---- The endpoint

static constexpr struct {
    const char* word; // the kind as the start line names it
    const char* name;
    int channel_type;
} kinds[] = {
    {"announce", "Webmedia", 9}, {"tone", "Progress tones", 5},   {"music", "Music", 9},
    {"echo", "Echo", 12},        {"soap", "Soap application", 6}, {"webfax", "Webfax", 16},
};
static_assert(std::size(kinds) == enum_size<dummysig_kind>());

sig::sig(dummysig& module) : signaling("sig", module), module(module) {}

void sig::configure(arguments args) {
    for (size_t i = 0; i < args.size(); ++i) {
        const std::string word = str::to_lower(args[i]);
        for (size_t kind = 0; kind < std::size(kinds); ++kind)
            if (word == kinds[kind].word)
                kind_ = static_cast<dummysig_kind>(kind);
        if (word == "/trace")
            trace = true;
        else if (word == "/tones")
            ++i; // skip the number after /tones, which isn't used
    }
    internal_ =
        &calls_.put_tail(std::make_unique<dummysig_call_user>(*this, "dummysig-INTERNAL", trace));
}

const char* sig::kind_name() const {
    return kinds[static_cast<size_t>(kind_)].name;
}

int sig::channel_type(int wanted) const {
    constexpr int dsp_fax = 19;
    return kind_ == dummysig_kind::webfax && wanted == dsp_fax
               ? dsp_fax
               : kinds[static_cast<size_t>(kind_)].channel_type;
}

call* sig::create_call(serial& user, context_t context, uint32_t, const char* name, bool trace) {
    call& made =
        calls_.put_tail(std::make_unique<dummysig_call_user>(*this, name, trace || this->trace));
    made.bind(user, context);
    return &made;
}

void sig::serial_event(serial*, event& e) {
    if (!dispatch<&sig::on_close>(*this, e))
        module.dect.handle(e);
}

void sig::on_close(serial_event_close& e) {
    if (dummysig_call_user* closing = find(e.closing))
        calls_.remove(*closing);
}

dummysig_call_user* sig::find(serial* call) const {
    auto* found = alive_as<dummysig_call_user>(call);
    return found && &found->endpoint == this ? found : nullptr;
}

dummysig_call& sig::new_call() {
    return untaken_calls.put_tail(std::make_unique<dummysig_call>(*this));
}

void sig::offer(dummysig_call& call, const event& setup) {
    for (dummysig_call_user* listener : listeners)
        call.offer_to(*listener, setup.clone());
    if (call.is_offered())
        return;
    call.offer_to(*internal_, setup.clone());
    send(*internal_, sig_event_accept{});
}

// ---- The module

dummysig::dummysig(const char* instance_name)
    : modular(instance_name, "DUMMYSIG"),
      soap_appl(*this, "http://www.tarvelonics.example/sig", methods) {}

dummysig::~dummysig() {
    delete_sessions();
}

bool dummysig::configure(bool is_new, arguments args) {
    if (is_new)
        endpoint.configure(args);
    return is_new;
}

packet dummysig::xml_cmd(serial&, arguments, const char*, const ip_addr&) {
    return packet("?");
}

std::unique_ptr<soap_handle_session> dummysig::create_session(soap_message&) {
    auto made = std::make_unique<dummysig_session>(*this);
    dect.send_handsets(*made);
    return made;
}

// The start line may name another instance after the kind, such as "music". The new instance then
// receives the events of the other. The option "/enable" is required with such a name, and refused
// without one.
static class dummysig_start final : public module_modular {
public:
    using module_modular::module_modular;

    modular* create_modular(arguments args) override {
        const bool enable = std::ranges::any_of(
            args, [](const char* word) { return str::equal_nocase(word, "/enable"); });
        const char* peer = args.size() > 3 && *args[3] != '/' ? args[3] : nullptr;
        if (enable != (peer != nullptr))
            return nullptr;
        auto* made = new dummysig(args[0]);
        if (serial* bound = modman::find_serial(peer))
            bound->bind(*made, 0);
        return made;
    }
} start_dummysig("dummysig");

} // namespace tarv_os
