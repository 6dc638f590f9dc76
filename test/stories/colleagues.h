// The group, the requests for pickup, the client programs and the applications of users in a story.
#pragma once

#include "common/voip/fty_event.h"
#include "test/unit/protocol/soap_client.h"
#include "test/unit/rig/client_rig.h"

#include <map>
#include <regex>

namespace tarv_os {

// Elements of users who see each other's presence and calls, and may pick up these calls.
inline const std::vector<std::string> in_team{
    "<grp name='t' mode='active'/>",
    "<allow name='t' grp='true' act='true' online='true' note='true' dialog='true' ids='true'/>"};

// Asks for the call that rings or is parked at this number. The PBX then calls the phone.
inline void ask_for_call_at(const std::string& number, const pbx_phone& by,
                            const std::string& own_number = {}) {
    fty_event_cp_pick_req asked{.park_position = UINT32_MAX};
    asked.retrieve_address = sig_party::from_text(number);
    if (const fake_call_ptr request = by.request(number, std::move(asked), own_number)) {
        if (!by.reference) // the phone has a real stack, and waits for the answer
            run_for(20);
        request->hang_up();
    }
}

// Returns the value of an attribute in XML, or of a member in JSON.
inline std::string value_of(const char* name, const std::string& text) {
    std::smatch found;
    const std::regex wanted(lib_string("[ \"]%s(='|\":\")([^'\"]*)", name));
    return std::regex_search(text, found, wanted) ? std::string(found[2]) : "";
}

// A client program that shows the calls of its user.
class client_program : public pbx_client_app {
public:
    using pbx_client_app::pbx_client_app;

    struct shown_call {
        std::string state, number, name;
        bool is_held = false; // by the user
    };
    std::map<std::string, shown_call> calls; // by the id that the PBX gives them for this client

    std::string read() { // returns the updates since the last call
        static const std::regex element("<(add|update|remove)-call id='([0-9]+)'([^>]*)>");
        std::string news = updates();
        for (std::sregex_iterator at(news.begin(), news.end(), element), end; at != end; ++at) {
            const std::string id = (*at)[2], attributes = (*at)[3];
            if ((*at)[1] == "remove")
                calls.erase(id);
            else
                calls[id] = {value_of("state", attributes), value_of("number", attributes),
                             value_of("name", attributes), value_of("hold", attributes) == "true"};
        }
        return news;
    }
};

// An application that has logged in over SOAP and acts for one user.
struct user_application : soap_client {
    user_application(const started_pbx& at, const std::string& name)
        : soap_client(at.pbx().own_serial(), {.admin = true}) {
        const std::string named = "<user>" + name + "</user>";
        session = "<session>" + ask("Initialize", named + "<vx1100/>") + "</session>";
        user = "<user>" + ask("UserInitialize", session + named) + "</user>";
    }

    std::string session, user; // parameters of requests
};

} // namespace tarv_os
