#include "common/dect/radio/handsets/dectlocalusers.h"

#include "common/os/debug.h"
#include "common/os/vars.h"

namespace tarv_os {

static modular_handler_of<dectlocalusers> dectlocalusers_handler("dectlocalusers");

dectlocalusers::dectlocalusers(modular& owner, arguments args)
    : modular_entity(owner, args), serial("DECTLOCALUSERS", owner),
      module_(tarv_os::get_interface<dectusers_if>(owner)) {
    if (!the_vars)
        return;
    const char* const pbx = module_ ? module_->pbx_name() : "PBX0";
    const auto key = the_vars->read(pbx, "KEY");
    const auto password = the_vars->read(pbx, "PWD");
    if (key && password)
        admin_password_ = password->str();
}

bool dectlocalusers::cmd(bool is_new, arguments args) {
    parse(args);
    settings_.apply_options(module_ ? module_->system_name() : "DECT");
    trace = trace_;
    reset_required = is_new && !module_;
    if (reset_required)
        debug::print("DECTLOCALUSERS: dectusers modular not found!");
    if (is_new && module_) {
        admin_password_ = module_->admin_password();
        module_->add_users_monitor(*this);
    }
    if (reset_required)
        trace("DECTLOCALUSERS: reset required.");
    return !reset_required;
}

void dectlocalusers::admin_password_changed() {
    admin_password_ = module_->admin_password();
    monitors_.notify(&local_users_monitor::admin_password_changed);
}

serial* dectlocalusers::log() const {
    return module_ ? module_->log() : nullptr;
}

void dectlocalusers::remove_for_air_side(dectlocalendpoint& handset) {
    handsets_.remove(handset, local_users_monitor::removal::by_air_side);
}

// ---- Messages from masters

void dectlocalusers::handle(const users_message& message, context_t registration) {
    std::visit([&](const auto& each) { handle(each, registration); }, message);
}

void dectlocalusers::handle(const users_handsets& received, context_t registration) {
    handsets_.apply(received, registration, settings().ac);
}

void dectlocalusers::handle(const users_text& received, context_t) {
    debug::printf("DECTLOCALUSERS: ras message = %s", received.message);
}

void dectlocalusers::handle(const users_sys_config& received, context_t) {
    const xml_body_reader document(received.dect, max_dect_message);
    const xml_body_element dect = document.root("dect");
    if (!dect)
        return;
    settings_.apply(system_settings::read_xml(dect));
    store_sys_id(settings().sys_id);
    if (const text config = dect.child("config").content(); config && the_vars)
        the_vars->create("DYN-CONFIG", "RADIO", -1, config.view(), vars_type::text);
    monitors_.notify(&local_users_monitor::system_arguments_changed);
    handsets_.set_system_ac(settings().ac);
}

// ---- Requests from the air side

// Makes byte 24 of both subscriptions equal. It is a counter kept by the handset and the radio, and
// its changes needn't be reported.
static void copy_counter(octets& agreed, const octets& known) {
    constexpr size_t identity = 20, counter = 23;
    if (agreed.size() == known.size() && agreed.size() > counter &&
        std::equal(agreed.data(), agreed.data() + identity, known.data()))
        agreed.edit()[counter] = known[counter];
}

void dectlocalusers::update_subscription(users_subscription agreed, context_t registration) {
    if (dectlocalendpoint* const handset = find_handset(agreed.ipei)) {
        copy_counter(agreed.subscription, handset->subscription);
        if (agreed.subscription == handset->subscription &&
            agreed.cipher_key == handset->cipher_key) {
            const context_t before = handset->get_reg_ref();
            if (before == registration)
                return;
            monitors_.notify(&local_users_monitor::send_to_master, before,
                             users_message(users_subscription{.ipei = agreed.ipei}));
            handset->set_reg_ref(registration);
            agreed.login = true;
        }
    } else if (agreed.ipei.empty()) {
        return;
    }
    monitors_.notify(&local_users_monitor::send_to_master, registration,
                     users_message(std::move(agreed)));
}

bool dectlocalusers::answer(const radio_request& wanted) {
    dectlocalendpoint* const handset =
        wanted.ck_request ? find_handset_by_cki(wanted.ipei) : find_handset(wanted.ipei);
    if (!handset || handset->is_deleted())
        return false;
    handsets_.report_again(*handset);
    return true;
}

// ---- The administration

packet dectlocalusers::path_cmd(serial& requester, arguments words, const char*) {
    if (words.empty())
        return packet("Command missed. Try 'help'.\r\n");
    const std::string_view command = words[0];
    if (command == "help")
        return packet("Commands:    \r\nshow-endpoints\r\nshow-sys-id  \r\ninit         \r\n"
                      "tunneltest <message>\r\n");
    if (command == "form") {
        const bool taken = mod_form(*this, requester, full_name(), words.subspan(1));
        return taken ? packet() : packet("?\r\n");
    }
    if (command == "show-endpoints")
        return show_endpoints();
    if (command == "show-sys-id")
        return packet(lib_string("sys-id: %s.\r\n", settings().sys_id.view()));
    if (command == "tunneltest")
        return tunnel_test(words.subspan(1));
    if (command != "init")
        return packet("Command unknown. Try 'help'.\r\n");
    trace("DECTLOCALUSERS: call function system_arguments_changed of a dectusers_monitor");
    monitors_.notify(&local_users_monitor::system_arguments_changed);
    return packet("OK.\r\n");
}

packet dectlocalusers::show_endpoints() const {
    packet answer(lib_string("<endpoints number=\"%i\">\r\n", handsets_.count()));
    for (const dectlocalendpoint* each = handsets_.next(""); each;
         each = handsets_.next(each->ipei))
        answer.put_tail(each->xml() + "\r\n");
    answer.put_tail("</endpoints>");
    return answer;
}

packet dectlocalusers::tunnel_test(arguments words) const {
    if (words.empty())
        return packet("More arguments required.\r\nOK.\r\n");
    trace("DECTLOCALUSERS: send ras message to a dectusers_monitor");
    monitors_.notify(&local_users_monitor::send_to_primary_master,
                     users_message(users_text{words[0]}));
    return packet("OK.\r\n");
}

packet dectlocalusers::xml_info(arguments words) {
    xml_io document;
    xml_form(document, document.add_tag(xml_io::none, "info"), words);
    return document.encode();
}

void dectlocalusers::serial_event(serial*, event& e) {
    if (e.is<module_event_config_result>())
        config_result(*this);
}

} // namespace tarv_os
