// People fetch, store and delete files on the web servers of another device, over real TCP and TLS.
// The network is slow and may lose packets, and several people work at the same time. Each file
// must arrive unchanged.
#include "common/protocol/httpclient/httpclient.h"
#include "test/stories/story.h"
#include "test/unit/protocol/http/web_rig.h"
#include "test/unit/protocol/inet/ip_rig.h"
#include "test/unit/rig/device_certificate.h"
#include "test/unit/rig/memory/delayed_arrivals.h"

namespace tarv_os {

namespace {

using namespace web_test;

// 198.51.100.1 on ETH0, and 198.51.100.2 on ETH1. The network between them is slow.
class two_devices : public ip_rig {
public:
    two_devices(chance& choices, uint32_t delay, unsigned loses_one_in)
        : choices_(choices), delay_(delay), loses_one_in_(loses_one_in) {
        kernel.random = 0x01010101; // RSA padding skips random bytes that are 0
        kernel.random_step = 1;
        start("tls_provider", "CIPHERS");
        connect("1", eth0, eth1);
        connect("2", eth1, eth0);
    }
    ~two_devices() {
        eth0.wire = eth1.wire = [](const std::string&) {};
    }

private:
    void connect(const std::string& number, wired_port& port, wired_port& other) {
        start("ip", ("IP" + number).c_str(), "0 LOG SNMP");
        start("test_device_certificate", ("CERT" + number).c_str());
        start("tls", ("TLS" + number).c_str(), "0 IP" + number + " CERT" + number);
        attach(("IP" + number).c_str(), port,
               "/addr 198.51.100." + number + " /mask 255.255.255.0");
        port.wire = [this, &other](const std::string& frame) {
            if (!loses_one_in_ || !choices_.one_in(loses_one_in_))
                under_way_.after(delay_ + static_cast<uint32_t>(choices_.below(3)),
                                 [&other, frame] { other.arrive(frame); });
        };
    }

    chance& choices_;
    const uint32_t delay_; // in ticks, one way
    const unsigned loses_one_in_;
    delayed_arrivals under_way_;
};

class person final : public serial {
public:
    explicit person(size_t number) : serial("PERSON"), number(number) {}
    ~person() override { the_httpclient_provider->delete_httpclient_session(session_); }

    // `more` follows the body of the request, piece by piece.
    void ask(httpclient_event_request request, std::string more = {}) {
        is_busy = true;
        received.clear();
        to_send_ = std::move(more);
        send(*session_, std::move(request));
        send_more();
        serial_queue_run();
    }

    const size_t number;
    bool is_busy = false;
    int status = 0;
    std::string received;
    std::string task;                    // what the person does
    std::function<bool()> has_succeeded; // checks the answer

private:
    void serial_event(serial*, event& e) override {
        if (const auto* answer = e.as<httpclient_event_status>()) {
            status = answer->status;
        } else if (e.is<httpclient_event_send_result>()) {
            send_more();
        } else if (const auto* piece = e.as<httpclient_event_recv_result>()) {
            if (!is_busy)
                wrong("an answer ends twice", task);
            is_busy = static_cast<bool>(piece->data);
            received += piece->data.str();
            if (is_busy)
                send(*session_, httpclient_event_recv{});
        }
    }
    void send_more() {
        constexpr size_t piece = 7000;
        if (!to_send_.empty())
            send(*session_, httpclient_event_send{packet(to_send_.substr(0, piece))});
        to_send_.erase(0, piece);
    }

    serial* const session_ = the_httpclient_provider->create_httpclient_session(*this, "SESSION");
    std::string to_send_;
};

class files : public story {
public:
    explicit files(unsigned seed) : story(seed) {
        commands_->device_module = "SITE";
        drive_->folders = {"", "/pub", "/own"};
        for (size_t number = 0; number < 4; ++number)
            people_.emplace_back(number);
    }

    void step() override {
        if (person& who = one_of(people_); !who.is_busy)
            begin(who);
        run_for(below(40));
        check();
    }

    void end() override {
        const auto is_busy = [](const person& each) { return each.is_busy; };
        for (int minute = 0; std::ranges::any_of(people_, is_busy); ++minute) {
            if (minute == 10)
                wrong("an answer never ends", std::ranges::find_if(people_, is_busy)->task);
            run_for(60 * ticks_per_second);
        }
        check();
        people_.clear();
        run_for(200 * ticks_per_second); // the server closes idle connections
        if (const std::string left = living({"http_get", "http_request", "webdav_backend"});
            !left.empty())
            wrong("objects are left", left);
    }

private:
    void begin(person& who) {
        const std::string folder = pick({"/pub", "/own"}), // nobody may open /own without a login
            path = folder + "/" + std::to_string(who.number);
        httpclient_event_request request{
            .url =
                pick({"http://198.51.100.2", "http://198.51.100.2:8080", "https://198.51.100.2"}) +
                ("/DRIVE/CF0" + path)};
        if (folder == "/own") {
            request.username = "anna";
            request.password = "secret";
        }
        const bool is_there = drive_->files.contains(path);
        const std::string content =
            is_there ? drive_->files[path] : numbered_bytes(pick({1, 1000, 30000, 300000}));
        std::string more;
        if (!is_there) {
            request.method = httpclient_method::put;
            request.content_length = static_cast<int32_t>(content.size());
            // Only a whole body can be sent again with a password.
            const size_t first = folder == "/own" ? content.size() : below(content.size());
            request.body = packet(content.substr(0, first));
            more = content.substr(first);
            who.has_succeeded = [this, &who, path, content] {
                return who.status == 201 && drive_->files[path] == content;
            };
        } else if (one_in(3)) {
            request.method = httpclient_method::del;
            who.has_succeeded = [this, &who, path] {
                return who.status == 204 && !drive_->files.contains(path);
            };
        } else {
            who.has_succeeded = [&who, content] {
                return who.status == 200 && who.received == content;
            };
        }
        who.task =
            lib_string("%u: %s %s, %u bytes", who.number, httpclient_method_name(request.method),
                       request.url.view(), content.size());
        tell(who.task);
        who.ask(std::move(request), std::move(more));
    }

    void check() {
        for (person& each : people_)
            if (!each.is_busy && each.has_succeeded && !std::exchange(each.has_succeeded, {})())
                wrong("a task fails", lib_string("%s: status %i, %u bytes", each.task, each.status,
                                                 each.received.size()));
    }

    template <class Module>
    using started = std::unique_ptr<Module>;

    two_devices network_{*this, pick({0u, 1u, 5u}), pick({0u, 0u, 100u, 30u})};
    const started<site> site_ = start_module<site>("test_web_site", "SITE", "0");
    const started<command_service> commands_ = command_service::start("CMD");
    const started<memory_files> drive_ = memory_files::start("CF0");
    const started<http> server_ =
        start_module<http>("http", "HTTP0", "0 IP2 - TLS2 CMD /cf_public /DRIVE/CF0/pub/,rw");
    const started<http> second_server_ = start_module<http>(
        "http", "HTTP1", "0 IP2 - - CMD /port 8080 /cf_public /DRIVE/CF0/pub/,rw");
    const started<module_entity> client_ =
        start_module<module_entity>("httpclient_cfg", "CLIENT", "0 IP1 TLS1 - /tls-unchecked");
    std::list<person> people_;
};

const plays<files> known("files", {.stories = 200, .steps = 50});

} // namespace

} // namespace tarv_os
