#include "common/dect/master/feature_codes/dectfty.h"

#include "common/dect/master/feature_codes/dectfty_call.h"
#include "common/dect/master/feature_codes/dectfty_ep.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// A command line may be meant for other types of devices.
static class dectfty_handler final : public modular_handler {
public:
    dectfty_handler() : modular_handler("dectfty") {}
    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        const auto fits = [&](size_t word, uint32_t wanted) {
            const char* given = word < args.size() ? args[word] : nullptr;
            return given && (str::view(given) == "*" || str::to_unsigned(given) == wanted);
        };
        if (!fits(2, 0) || !fits(3, kernel::get_device_type()))
            return nullptr;
        return std::make_unique<dectfty>(owner, args);
    }
} the_dectfty_handler;

dectfty::dectfty(modular& owner, arguments args)
    : modular_entity(owner, args), serial("dectfty", owner) {}

dectfty::~dectfty() {
    while (dectfty_call* call = calls_.first())
        call->end();
}

// ---- The configuration

enum dectfty_word : size_t { letters_word = 2, master_word, interception_word };

bool dectfty::cmd(bool is_new, arguments args) {
    parse(args);
    configure(is_new ? configured::first : configured::again, args);
    if (is_new)
        start(args);
    if (letters_.only_logout)
        disable_all();
    apply_mwi_options();
    if (is_new) {
        for (config_var* option : std::initializer_list<config_var*>{
                 &enable_, &disable_dsp_, &mwi_mode_, &mwi_interrogate_, &mwi_notify_, &mwi_number_,
                 &service_uri_, &softkey_name_})
            option->clear_changed();
        return true;
    }
    if (enable_.changed() || disable_dsp_.changed() ||
        (letters_.restart_for_mwi && (mwi_mode_.changed() || mwi_interrogate_.changed() ||
                                      mwi_notify_.changed() || mwi_number_.changed())))
        reset_required = true;
    if (reset_required)
        trace("DECTFTY: reset required.");
    return !reset_required;
}

void dectfty::start(arguments args) {
    const auto word = [&](size_t i) {
        return i < args.size() && *args[i] != '/' ? args[i] : nullptr;
    };
    const auto given = [&](const char* letter) {
        return str::contains(str::view(word(letters_word)), letter);
    };
    letters_ = {.converts_mwi = given("A"),
                .display = given("D"),
                .only_logout = given("L"),
                .restart_for_mwi = given("M"),
                .logout_pin = !given("N")};
    interception_ = modman::find_serial(word(interception_word));
    send(interception_, fty_event_interception_register{});
    master_ = dectmaster_if::find(modular_entity::owner(), word(master_word));
    if (!master_ || !enable_ || !master_->trunk_not_skinny())
        return;
    master_->add_eps_monitor(*this);
    master_->add_radios_monitor(*this);
}

void dectfty::apply_mwi_options() {
    using enum mwi_mode;
    const auto number = [](bool of_user, const config_text& fixed) {
        return of_user ? mailbox_number{mailbox_number::kind::of_user}
                       : mailbox_number{mailbox_number::kind::fixed, fixed.c_str()};
    };
    const mwi_mode mode = mwi_mode_;
    asked_mailbox_ = notified_mailbox_ = {};
    if (letters_.converts_mwi) {
        notified_mailbox_ = number(!mwi_number_.value(), mwi_number_);
    } else if (mode != off) {
        asked_mailbox_ = number(mode == asks_users || mode == of_users, mwi_interrogate_);
        notified_mailbox_ = number(mode == notifies_users || mode == of_users, mwi_notify_);
    }
}

packet dectfty::path_cmd(serial& requester, arguments words, const char*) {
    const std::string_view command = words.empty() ? "" : words[0];
    if (command == "xml-info")
        return xml_info(words);
    if (command != "form")
        return packet("?\r\n");
    const bool taken = mod_form(*this, requester, full_name(), words.subspan(1));
    return taken ? packet() : packet("?\r\n");
}

packet dectfty::xml_info(arguments words) {
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    xml_form(xml, info, words);
    xml.add_attrib(info, "manufacturer_name", kernel::get_manufacturer());
    xml.add_packet(info, write_xml());
    if (const auto modes = kernel::get_mode(full_name(), "xml-modes"))
        xml.add_packet(info, packet(*modes));
    return xml.encode();
}

void dectfty::form_option_unknown(arguments group, config_lines& lines) {
    form_option(group, lines);
}

// ---- Handsets and their calls

void dectfty::endpoint_added(dectmaster_ep& endpoint) {
    auto& made = endpoints_[endpoint.ipei()];
    if (made)
        retire(std::move(made));
    made = std::make_unique<dectfty_ep>(*this, endpoint);
    made->forwarding().sync_forwarding();
}

void dectfty::ended(const dectfty_ep& endpoint) {
    if (const auto at = endpoints_.find(endpoint.ipei());
        at != endpoints_.end() && at->second.get() == &endpoint) {
        at->second->release_calls(); // now, as the master closes the handset's line next
        retire(std::move(at->second));
        endpoints_.erase(at);
    }
}

void dectfty::add(dectfty_call& call) {
    calls_.put_tail(call);
}

dectfty_ep* dectfty::find(const dectmaster_ep& endpoint) const {
    const auto found = endpoints_.find(endpoint.ipei());
    return found == endpoints_.end() ? nullptr : found->second.get();
}

dectmaster_call_if* dectfty::accept_radio_call(dectmaster_ep& from, const sig_event_setup& setup) {
    dectfty_ep* user = setup.media.channel ? find(from) : nullptr;
    return user ? new dectfty_call(*user) : nullptr;
}

bool dectfty::accept_pbx_call(dectmaster_ep& to, dectmaster_call_if& call,
                              const sig_event_setup& setup) {
    dectfty_ep* user = find(to);
    if (!user)
        return false;
    auto& made = *new dectfty_call(*user);
    call.legs.select(made);
    made.call_from_pbx(setup);
    return true;
}

// ---- Interception, switched by its service

dectfty_ep* dectfty::find_number(std::string_view number) const {
    const dectmaster_ep* endpoint = master_ ? master_->find_ep_by_number(number) : nullptr;
    return endpoint ? find(*endpoint) : nullptr;
}

void dectfty::serial_event(serial* sender, event& e) {
    if (e.is<module_event_config_result>()) {
        config_result(*this);
    } else if (const auto* on = e.as<fty_event_interception_activate>()) {
        dectfty_ep* user = find_number(on->e164);
        if (user)
            user->show_interception(on->info);
        send(serial_ref(sender), fty_event_interception_activate_result{.error = !user});
    } else if (const auto* off = e.as<fty_event_interception_deactivate>()) {
        dectfty_ep* user = find_number(off->e164);
        if (user)
            user->clear_interception();
        send(serial_ref(sender), fty_event_interception_deactivate_result{.error = !user});
    }
}

} // namespace tarv_os
