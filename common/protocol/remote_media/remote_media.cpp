// The module for remote media servers that use SOAP over a websocket:
//     remote_media RM 0 [/simulate-video ADDRESS] [/simulate-collab ADDRESS]
#include "common/os/config.h"
#include "common/protocol/remote_media/remote_media_call.h"
#include "common/protocol/remote_media/remote_media_module.h"
#include "common/protocol/remote_media/remote_media_soap.h"
#include "common/protocol/remote_media/simulated_remote_media.h"
#include "common/protocol/soap/soap_ws.h"

namespace tarv_os {

namespace {

constexpr const char* application_namespace = "http://www.tarvelonics.example/remote_media";
constexpr const char* calls_namespace = "http://www.tarvelonics.example/remote-media";

template <class Request>
class soap_media_call final : public remote_media_call<Request, soap_encoding, soap_ws_call> {
public:
    using base = remote_media_call<Request, soap_encoding, soap_ws_call>;
    MEM_CLASS(soap_media_call, base::memory_class)

    soap_media_call(Request request, serial& session, serial& requester)
        : base(std::move(request), session, requester, calls_namespace) {}

private:
    void write(soap_writer& parameters) override {
        write_soap_parameters(parameters, this->request_);
    }
    void response(soap_message& answer) override {
        this->answered(answer.method(), answer.method() && answer.enter_struct("error"),
                       [&](auto& result) { read_soap_offers(answer, result); });
    }
};

struct remote_media_connection final
    : remote_media_connection_of<soap_ws_session, soap_media_call> {
    MEM_CLASS(remote_media_connection, "remote_media_connection")
    using remote_media_connection_of::remote_media_connection_of;
};

constinit soap_ws_methods no_soap_methods;

class remote_media final : public remote_media_module, soap_ws_appl, config_context {
public:
    MEM_CLASS(remote_media, "remote_media")

    explicit remote_media(arguments args)
        : remote_media_module(args), soap_ws_appl(*this, application_namespace, no_soap_methods) {}
    ~remote_media() override { delete_sessions(); }

private:
    bool configure(bool, arguments args) override {
        parse(args);
        if (!index_.all().empty())
            return false;
        const bool video = !ip_addr_is_any(video_);
        simulated_.reset();
        if (video)
            simulated_ = {.coder = coder::h264, .addr = video_, .pt = 102};
        else if (!ip_addr_is_any(collab_))
            simulated_ = {.coder = coder::jrfb, .addr = collab_, .pt = 106};
        if (simulated_)
            debug::printf(
                "Starting %s simulation mode (%a). No actual codec registration possible.",
                video ? "video" : "collab", simulated_->addr);
        return true;
    }

    serial* create_session(serial& user, const text& id, const text& h323,
                           const text& password) override {
        if (!simulated_)
            return adopt(std::make_unique<remote_media_session>(*this, index_, id, h323, password),
                         user);
        serial* made =
            adopt(std::make_unique<simulated_remote_media_session>(*this, id, *simulated_), user);
        send(user, remote_media_event_start{});
        return made;
    }

    modular_session* login(modular_login& e) override {
        remote_media_session* session = find_session(e.user);
        if (!session || session->closing())
            return nullptr;
        session->drop_stale_link(e.addr);
        if (session->connected())
            return nullptr;
        soap_ws_appl& application = *this;
        auto& made = add_session(std::make_unique<remote_media_connection>(application, e.client));
        session->connect(made, e.addr);
        return &made;
    }

    packet xml_cmd(serial&, arguments words, const char*, const ip_addr&) override {
        if (words.empty() || text(words[0]) != "xml-info")
            return packet::empty_packet();
        xml_io info;
        const xml_io::index top = info.add_tag(xml_io::none, "info");
        xml_form(info, top, words);
        if (simulated_) {
            const xml_io::index simulation = info.add_tag(top, "simulation");
            for (const auto& [id, entry] : index_.all())
                if (const auto* session = dynamic_cast<simulated_remote_media_session*>(entry))
                    session->xml_info(info, simulation);
        }
        return info.encode();
    }

    config_ip video_{this, "simulate-video"};
    config_ip collab_{this, "simulate-collab"};
    // The codec that simulated sessions offer; none without simulation.
    std::optional<coder_entry> simulated_;
};

modular_of<remote_media> remote_media_kind("remote_media");

} // namespace

} // namespace tarv_os
