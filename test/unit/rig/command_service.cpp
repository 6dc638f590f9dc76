#include "test/unit/rig/command_service.h"

#include "common/lib/str.h"
#include "common/os/command_events.h"
#include "common/os/debug.h"
#include "common/os/timer.h"

#include <deque>

namespace tarv_os {

static module_of<command_service> command_service_kind("test_command_service");

class command_service::stream final : public serial {
public:
    stream(command_service& service, const char* name) : serial(name), service_(service) {}

private:
    void serial_event(serial* sender, event& e) override {
        dispatch<&stream::on_login<module_event_login>,
                 &stream::on_login<module_event_login_digest>, &stream::on_login_result,
                 &stream::on_start, &stream::on_read, &stream::on_cmd_result, &stream::on_write>(
            *this, e);
        if (const auto* line = e.as<module_event_config>())
            service_.commands.push_back(line->data.str());
        if (e.is<module_event_logout, cmd_event_close>())
            log_out();
        if (e.is<cmd_event_close>())
            send_bound(cmd_event_close_result{});
        if (auto* message = e.as<module_event_message>()) {
            message->context = session_;
            sender == user() ? send(module_, std::move(e)) : send_bound(std::move(e));
        }
    }

    template <class Login>
    void on_login(Login& e) {
        service_.logins.push_back(lib_string("%s@%s", e.user.view(), e.module.view()));
        const std::string domain(e.module.empty() ? service_.device_module : e.module.c_str());
        const size_t slash = std::min(domain.find('/'), domain.size());
        serial* module = modman::find_serial(domain.substr(0, slash).c_str());
        if (module != module_.get())
            log_out();
        if (!module)
            return send_bound(module_event_login_result{.ok = false});
        module_ = module;
        e.module = domain.substr(std::min(slash + 1, domain.size()));
        e.create_session = true;
        e.admin = e.user == "admin" && e.password && e.password == service_.admin_password;
        send(module_, std::move(e));
    }
    void on_login_result(module_event_login_result& e) {
        if (session_ && session_ != e.context)
            send(module_, module_event_logout{session_});
        session_ = e.context;
        send_bound(std::move(e));
    }
    void log_out() {
        if (session_)
            send(module_, module_event_logout{std::exchange(session_, 0)});
    }

    void on_start(cmd_event_start& e) {
        const std::string command = service_.commands.emplace_back(e.data.str());
        output_.clear();
        if (service_.output_of)
            for (const std::string& piece : service_.output_of(command))
                output_.push_back({packet(piece)});
        if (!output_.empty()) {
            output_.back().complete = true;
        } else if (const auto rest = str::after_prefix(command, "mod cmd ")) {
            const std::string name(rest->substr(0, rest->find_first_of(" /")));
            const size_t skipped = name.size() + rest->substr(name.size()).starts_with('/');
            send(serial_ref(modman::find_serial(name.c_str())),
                 module_event_cmd{packet(rest->substr(skipped))});
        } else if (session_) {
            send(module_, module_event_cmd{std::move(e.data), session_});
        } else {
            output_.push_back({packet("?\r\n"), true});
        }
    }
    void on_read(cmd_event_read&) {
        if (std::exchange(reading_, true))
            fail("CMD_READ while one is outstanding");
        give_output();
    }
    void on_cmd_result(module_event_cmd_result& e) {
        output_.push_back({std::move(e.data), !e.more});
        if (e.more)
            send(module_, module_event_cmd{.context = session_});
        give_output();
    }
    void give_output() {
        if (!reading_ || output_.empty())
            return;
        reading_ = false;
        send_bound(std::move(output_.front()));
        output_.pop_front();
    }
    void on_write(cmd_event_write& e) {
        service_.uploaded += e.data.str();
        service_.upload_complete = e.complete;
        if (service_.ticks_to_upload)
            return uploading_.start(service_.ticks_to_upload);
        const bool says_it = e.complete != service_.upload_result_comes_early;
        send_bound(cmd_event_write_result{says_it ? service_.upload_result : packet()});
    }
    void serial_timeout(context_t) override { send_bound(cmd_event_write_result{}); }

    command_service& service_;
    serial_ref module_;
    context_t session_ = 0;
    std::deque<cmd_event_read_result> output_;
    bool reading_ = false;
    p_timer uploading_{*this};
};

std::unique_ptr<command_service> command_service::start(const char* instance_name) {
    modman::start_cmdline(lib_string("test_command_service %s", instance_name).c_str());
    return std::unique_ptr<command_service>(
        &dynamic_cast<command_service&>(*modman::find(instance_name)));
}

command_service::command_service(arguments args) : cmdx("COMMANDS"), module_entity(args[0]) {}
command_service::~command_service() = default;

serial* command_service::create_cmd(serial& user, context_t context, const char* name, bool) {
    auto made = std::make_unique<stream>(*this, name);
    made->bind(user, context);
    const serial* key = made.get();
    return streams_.emplace(key, std::move(made)).first->second.get();
}

void command_service::serial_event(serial*, event& e) {
    if (const auto* close = e.as<serial_event_close>())
        streams_.erase(close->closing);
}

} // namespace tarv_os
