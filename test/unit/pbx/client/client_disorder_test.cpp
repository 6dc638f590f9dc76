// Clients, phones and the administrator act at random. At the end, no object may be left.
#include "common/os/kernel.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "test/unit/rig/browser.h"
#include "test/unit/rig/client_rig.h"
#include "test/unit/rig/phones_at_random.h"

using namespace tarv_os;

namespace {

class client_disorder_players : phones_at_random {
public:
    explicit client_disorder_players(unsigned seed) : phones_at_random(seed) {
        rig_.pbx().interfaces().add(provider_in(*lines_));
        for (size_t user = 0; user < std::size(names); ++user) {
            phones_.push_back(add(user));
            clients_.push_back(std::make_unique<pbx_client_app>(rig_, names[user]));
            browsers_.push_back(open_browser(user));
        }
    }

    void step() {
        switch (below(14)) {
        case 0:
        case 1:
            one_of(phones_).dial(any_number());
            break;
        case 2:
        case 3:
        case 4:
            phone_acts();
            break;
        case 5:
            run_for(pick({1, 50, 500}));
            break;
        case 6:
            if (one_in(4))
                change_user();
            break;
        case 7:
        case 8:
            browser_acts();
            break;
        default:
            client_acts();
        }
        serial_queue_run();
    }

    void wind_up() {
        for (const char* name : names)
            rig_.delete_entry(name);
        browsers_.clear();
        run_for(200 * ticks_per_second);
        all_hang_up(rig_);
        run_for(20 * ticks_per_second);
        EXPECT_EQ(rig_.pbx().legs().count(), 0u);
    }

private:
    static constexpr const char* names[] = {"anna", "bob", "carol"};
    static constexpr const char* numbers[] = {"10", "20", "30"};

    pbx_phone add(size_t user) {
        return rig_.add_account(
            names[user], numbers[user], "",
            {"<device hw='" + std::string(names[user]) + "-web'><reg voip='LINES'/></device>",
             "<grp name='all' mode='active'/>",
             "<allow name='all' grp='true' act='true' dialog='true'/>"});
    }
    std::string any_number() { return pick({"10", "20", "30", "99", ""}); }
    std::string any_id() { return std::to_string(below(4)); }

    void phone_acts() {
        act_on_random_call(rig_, [](fake_call& call) { call.press('1'); });
    }

    std::unique_ptr<browser> open_browser(size_t user) {
        auto opened = std::make_unique<browser>(rig_);
        opened->log_in(names[user], lib_string("secret-%s", names[user]));
        opened->say(R"({"messageType":"CreateSig"})");
        return opened;
    }
    void browser_acts() {
        static constexpr const char* messages[] = {
            R"("CreateSig")", R"("DeleteSig","id":1)", R"("SubscribeEndpoint","number":"10")",
            R"("SubscribeEndpoint","name":"Bob")", R"("UnsubscribeEndpoint","name":"bob")"};
        const size_t user = below(std::size(names));
        std::unique_ptr<browser>& own = browsers_[user];
        if (one_in(3))
            own->say(lib_string(R"({"messageType":%s})", one_of(messages)));
        else if (one_in(8))
            own = open_browser(user);
        else
            own->send_media(pick({"Offer", "Answer", "OfferRequest", "CloseRequest"}), below(3) + 1,
                            4000);
    }

    void change_user() {
        const size_t user = below(std::size(names));
        if (one_in(2))
            rig_.delete_entry(names[user]);
        phones_[user] = add(user);
    }

    // Sends a request with random values in its signed arguments.
    void client_acts() {
        static constexpr const char* requests[] = {
            "call-initiate hw number name",
            "call-connect id",
            "call-clear id",
            "call-hold id",
            "call-retrieve id",
            "call-transfer id1 id2",
            "call-transfer id number name",
            "call-park id",
            "call-park id number",
            "call-parkto id number name",
            "call-unpark id hw",
            "ep-request number name",
            "gui-add number name",
            "gui-remove id",
            "profile-add name",
            "profile-remove id",
            "profile-select id",
            "contact-add type display number name presence dialog",
            "contact-remove id",
            "contact-call-pickup contact id",
            "presence-update activity note",
            "dirsearch-request filter type",
            "im-add pseudo",
            "im-remove id",
            "im-send id text",
            "im-call-initiate im number name",
            "im-call-initiate im number name",
            "im-call-connect im id",
            "im-call-join im id target",
            "im-call-clear im id",
            "im-meeting id",
            "im-audioconf id hw reserve",
            "close-request"};
        const size_t user = below(std::size(names));
        std::unique_ptr<pbx_client_app>& client = clients_[user];
        std::string line = one_of(requests);
        const std::vector<const char*> words = lib_tokenize(line.data(), line.size()).words;
        pbx_client_app::argument_list arguments;
        for (const char* name : std::span(words).subspan(1)) {
            const std::string_view kind = name;
            const bool is_text = kind == "name" || kind == "hw" || kind == "filter";
            arguments.emplace_back(name, kind == "number" ? any_number()
                                         : is_text        ? std::string(one_of(names))
                                                          : any_id());
        }
        if (client->ask(words[0], arguments) != "ok") // the session has ended
            client = std::make_unique<pbx_client_app>(rig_, names[user]);
        std::ignore = client->updates();
    }

    const std::unique_ptr<module_entity> lines_ = start_module<module_entity>("dummyvoip", "LINES");
    client_rig rig_{"/audioconf 30 /appshare-type static /appshare-url http://p.example "
                    "/appshare-audience-url http://a.example"};
    std::vector<pbx_phone> phones_;
    std::vector<std::unique_ptr<pbx_client_app>> clients_;
    std::vector<std::unique_ptr<browser>> browsers_;
};

} // namespace

TEST(client_disorder, leaves_no_objects) {
    play_at_random<client_disorder_players>(
        200, 80,
        {"pbx_client_session", "pbx_client_call", "pbx_client_makecall", "pbx_client_ep_request",
         "pbx_client_gui_session", "pbx_client_contact", "pbx_client_contact_call",
         "pbx_client_ldap", "pbx_client_ldap_config", "pbx_client_im_session", "pbx_client_im_call",
         "pbx_client_im_meeting", "pbx_im_session", "pbx_websocket_session", "pbx_websocket_sig",
         "pbx_websocket_subscription", "dummyvoip_call_state", "pbx_connector"});
}
