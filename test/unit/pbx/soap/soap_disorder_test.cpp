// An application, phones and the administrator act at random. At the end, no object may be left.
#include "common/os/kernel.h"
#include "common/pbx/legs/leg_table.h"
#include "test/unit/protocol/soap_client.h"
#include "test/unit/rig/phones_at_random.h"

namespace tarv_os {
namespace {

class soap_disorder_players : phones_at_random {
public:
    explicit soap_disorder_players(unsigned seed) : phones_at_random(seed) {
        rig_.put_user("mob", "8", {"<pseudo type='mobility'/>"});
        rig_.add_phone("line", "0", {"<user type='gw'/>"});
        for (size_t user = 0; user < std::size(names); ++user)
            add(user);
        log_in();
    }

    void step() {
        switch (below(10)) {
        case 0:
            one_of(phones_).dial(pick(numbers));
            break;
        case 1:
        case 2:
        case 3:
            phone_acts();
            break;
        case 4:
            run_for(pick({1, 50, 500}));
            break;
        case 5:
            if (one_in(4))
                change_user();
            break;
        default:
            application_acts();
        }
        serial_queue_run();
    }

    void wind_up() {
        app_.call("End", tag("session", session_));
        all_hang_up(rig_);
        run_for(200 * ticks_per_second);
        for (const fake_call_ptr& each : rig_.phones().open_calls())
            each->hang_up();
        EXPECT_EQ(rig_.pbx().legs().count(), 0u);
    }

private:
    static constexpr const char* names[] = {"anna", "bob", "mia"};
    static constexpr std::initializer_list<const char*> numbers = {"10", "20", "60", "99", ""};

    static std::string tag(std::string_view name, std::string_view content) {
        return lib_string("<%s>%s</%s>", name, content, name);
    }
    // Returns the texts of all elements with that name.
    static std::vector<std::string> values(const std::string& xml, const std::string& name) {
        std::vector<std::string> all;
        const std::string open = "<" + name + ">";
        for (size_t at = 0; (at = xml.find(open, at)) != xml.npos;) {
            at += open.size();
            if (xml[at] != '<')
                all.push_back(xml.substr(at, xml.find('<', at) - at));
        }
        return all;
    }

    // Adds a user with a phone. Mia has only a mobile.
    void add(size_t user) {
        const char* const own_numbers[] = {"10", "20", "60"};
        const char* const group = "<grp name='all' mode='active'/>";
        if (user == 2)
            rig_.put_user("mia", "60",
                          {"<fork e164='0171' hw='cell' mobility='mob'/>", std::string(group)});
        else
            phones_[user] = rig_.add_phone(names[user], own_numbers[user], {group});
    }
    void change_user() {
        const size_t user = below(std::size(names));
        if (one_in(2))
            rig_.delete_entry(names[user]);
        add(user);
    }

    void phone_acts() {
        act_on_random_call(rig_, [this](fake_call& call) { call.transfer_to(pick(numbers)); });
    }

    void log_in() {
        session_ = values(app_.call("Initialize", "<user>anna</user><vx1100/>"), "return")[0];
        calls_ = {"0"};
        users_.clear();
        for (const char* name : names)
            users_.push_back(
                values(app_.call("UserInitialize", tag("session", session_) + tag("user", name)),
                       "return")[0]);
    }

    // Sends a random request. In the table, S, U and C stand for the handle of a session, a user
    // and a call, N for a name, and # for a number.
    void application_acts() {
        static constexpr std::pair<const char*, const char*> requests[] = {
            {"Poll", "<session>S</session>"},
            {"Poll", "<session>S</session>"},
            {"UserInitialize", "<session>S</session><user>N</user><xfer>true</xfer>"},
            {"UserInitialize", "<session>S</session><user>N</user><hw>N</hw><disc>true</disc>"},
            {"UserCall", "<user>U</user><e164>#</e164>"},
            {"UserCall", "<user>U</user><cn>N</cn><rc>1</rc>"},
            {"UserMessage", "<user>U</user><e164>#</e164><msg>hi</msg>"},
            {"UserPickup", "<user>U</user>"},
            {"UserPickup", "<user>U</user><call>C</call>"},
            {"UserClear", "<call>C</call>"},
            {"UserConnect", "<call>C</call>"},
            {"UserHold", "<call>C</call>"},
            {"UserRetrieve", "<call>C</call>"},
            {"UserPark", "<call>C</call>"},
            {"UserPark", "<call>C</call><cn>N</cn>"},
            {"UserRedirect", "<call>C</call><e164>#</e164>"},
            {"UserReroute", "<call>C</call><cn>N</cn>"},
            {"UserTransfer", "<a>C</a><b>C</b>"},
            {"UserMediaTransfer", "<a>C</a><b>C</b><peer>true</peer>"},
            {"UserInfo", "<call>C</call><cdpn>0</cdpn>"},
            {"UserUUI", "<call>C</call><uui>data</uui>"},
            {"UserDTMF", "<call>C</call><dtmf>1</dtmf>"},
            {"UserEnd", "<user>U</user>"},
            {"End", "<session>S</session>"}, // rarely sent, because it ends the session
        };
        const auto& [method, pattern] = requests[below(std::size(requests) - !one_in(5))];
        std::string parameters;
        for (const char* at = pattern; *at; ++at)
            parameters += *at == 'S'   ? session_
                          : *at == 'U' ? one_of(users_)
                          : *at == 'C' ? one_of(calls_)
                          : *at == 'N' ? std::string(one_of(names))
                          : *at == '#' ? std::string(pick(numbers))
                                       : std::string(1, *at);
        const std::string answer = app_.call(method, parameters);
        std::vector<std::string>& made =
            method == std::string_view("UserInitialize") ? users_ : calls_;
        for (const char* element : {"return", "call"})
            for (const std::string& handle : values(answer, element))
                if (str::to_unsigned(handle))
                    made.push_back(handle);
        for (auto* handles : {&users_, &calls_})
            if (handles->size() > 6)
                handles->erase(handles->begin(), handles->end() - 6);
        if (method == std::string_view("End"))
            log_in();
    }

    pbx_rig rig_;
    std::array<pbx_phone, 2> phones_;
    soap_client app_{rig_.pbx().own_serial(), {.admin = true}};
    std::string session_;
    std::vector<std::string> users_, calls_;
};

} // namespace

TEST(soap_disorder, leaves_no_objects) {
    play_at_random<soap_disorder_players>(200, 80,
                                          {"pbx_soap_session", "pbx_soap_user", "pbx_soap_call",
                                           "pbx_soap_makecall", "pbx_soap_message_call",
                                           "pbx_connector"});
}

} // namespace tarv_os
