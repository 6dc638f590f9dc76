// A client program and an application of the same user, which steer the user's calls.
#pragma once

#include "test/stories/colleagues.h"
#include "test/stories/story.h"

namespace tarv_os {

enum class program : uint8_t { client, application };

class call_programs {
public:
    call_programs(const started_pbx& at, const std::string& user)
        : client_(at, user), application_(at, user) {}

    // In these functions, `party` is the number of the other party in the call.
    void answer(program with, const std::string& party) {
        if (with == program::client)
            client_.ask("call-connect", {{"id", id_at_client(party)}});
        else
            order("UserConnect", call(party));
    }
    void hold(program with, const std::string& party) {
        if (with == program::client)
            client_.ask("call-hold", {{"id", id_at_client(party)}});
        else
            order("UserHold", call(party));
    }
    void retrieve(program with, const std::string& party) {
        if (with == program::client)
            client_.ask("call-retrieve", {{"id", id_at_client(party)}});
        else
            order("UserRetrieve", call(party));
    }
    void join(program with, const std::string& party, const std::string& other) {
        if (with == program::client)
            client_.ask("call-transfer",
                        {{"id1", id_at_client(party)}, {"id2", id_at_client(other)}});
        else
            order("UserTransfer", call(party, "a") + call(other, "b"));
    }
    void send(program with, const std::string& party, const std::string& to) {
        if (with == program::client)
            client_.ask("call-transfer",
                        {{"id", id_at_client(party)}, {"number", to}, {"name", ""}});
        else
            order("UserRedirect", call(party) + "<e164>" + to + "</e164>");
    }

    bool show_no_call() {
        read();
        return client_.calls.empty() && calls_.empty();
    }
    // How both programs show the call with this party: "held", "talks" or "" for neither.
    std::string state_of(const std::string& party) {
        constexpr unsigned hold_flag = 0x100;
        const std::string id = id_at_client(party), handle = handle_of(party);
        if (id.empty() || handle.empty())
            return "";
        const bool held = client_.calls[id].is_held;
        return held != ((calls_[handle].state & hold_flag) != 0) ? "" : held ? "held" : "talks";
    }
    void read() { // reads all news; must be called often enough to keep the requests for them open
        client_.read();
        for (std::string news = application_.answers();; news = application_.answers()) {
            if (!std::exchange(polls_, true))
                news += application_.call("Poll", application_.session);
            if (news.empty())
                return;
            take(news);
        }
    }

private:
    struct shown_call {
        unsigned state = 0;
        std::string number;
    };

    void order(const char* method, const std::string& parameters) {
        take(application_.call(method, application_.session + parameters));
    }
    void take(const std::string& news) {
        static const std::regex call("<call>([0-9]+)</call>[^]*?<active>(true|false)</active>"
                                     "<state>([0-9]+)</state>([^]*?)(?=<call>[0-9]+</call>|$)"),
            peer("<type>peer</type>[^]*?<e164>([0-9]*)</e164>");
        polls_ = polls_ && !str::contains(news, "PollResponse");
        for (std::sregex_iterator at(news.begin(), news.end(), call), end; at != end; ++at) {
            if ((*at)[2] == "false") {
                calls_.erase((*at)[1]);
                continue;
            }
            shown_call& shown = calls_[(*at)[1]];
            shown.state = str::to_unsigned((*at)[3].str());
            const std::string parties = (*at)[4];
            if (std::smatch found; std::regex_search(parties, found, peer))
                shown.number = found[1];
        }
    }
    std::string id_at_client(const std::string& party) {
        read();
        for (const auto& [id, shown] : client_.calls)
            if (shown.number == party)
                return id;
        return "";
    }
    std::string handle_of(const std::string& party) {
        read();
        for (const auto& [handle, shown] : calls_)
            if (shown.number == party)
                return handle;
        return "";
    }
    std::string call(const std::string& party, const char* element = "call") {
        return lib_string("<%s>%s</%s>", element, handle_of(party), element);
    }

    client_program client_;
    user_application application_;
    std::map<std::string, shown_call> calls_; // at the application, by their handle
    bool polls_ = false;                      // the application waits for news
};

} // namespace tarv_os
