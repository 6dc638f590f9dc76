// An application and a display at the two ends of a link. Both use their real link services.
#include "common/os/modular.h"
#include "common/pbx/forms/forms_soap.h"
#include "common/pbx/forms/soap_forms.h"
#include "common/voip/ph_event.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/rig/call_layer.h"

using namespace tarv_os;

namespace {

std::string received; // messages received on both sides: "display 3: <activate_page/>"

void record(const char* who, const packet& message) {
    const std::string text = message.str();
    const std::string_view head = "<soap:Envelope><soap:Header><wsa:RelatesTo>";
    const std::string_view body = "</wsa:RelatesTo></soap:Header><soap:Body>";
    const std::string_view tail = "</soap:Body></soap:Envelope>";
    const size_t id_end = text.find(body);
    ASSERT_TRUE(text.starts_with(head) && id_end != text.npos && text.ends_with(tail)) << text;
    const size_t content = id_end + body.size();
    received += lib_string("%s %s: %s\n", who, text.substr(head.size(), id_end - head.size()),
                           text.substr(content, text.size() - tail.size() - content));
}

struct far_display final : modular_entity, forms_soap {
    using forms_soap::detach;
    using forms_soap::recv;
    using modular_entity::modular_entity;
    bool cmd(bool, arguments) override { return true; }
    void send(packet message) override { record("display", message); }
};
modular_handler_of<far_display> far_display_handler("test_far_display");

struct far_application final : modular, soap_forms {
    far_application() : modular("A", "A"), soap_forms(static_cast<modular&>(*this)) {
        trace_forms = true;
    }
    using serial::send;
    using soap_forms::detach;
    using soap_forms::recv;
    void send(packet message) override { record("application", message); }
    bool configure(bool, arguments) override { return true; }
    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override { return {}; }
};

packet message(const char* id, const std::string& body) {
    return packet(lib_string("<s:Envelope><s:Header><RelatesTo>%s</RelatesTo></s:Header>"
                             "<s:Body>%s</s:Body></s:Envelope>",
                             id, body));
}

class forms_link : public testing::Test {
protected:
    forms_link() {
        received.clear();
        expect_object("1");
        const char* const line[] = {"test_far_display", "PHONE"};
        application.cmd(line);
        display = static_cast<far_display*>(application.find_entity("PHONE"));
    }

    // Sets the id of the next object on the display.
    void expect_object(const char* id) {
        kernel.moments = lib_string("<box_unique_id ret='0x%s'/><_forms_soap_page/>", id);
    }
    std::string request(const char* id, const std::string& body) {
        received.clear();
        application.recv(message(id, body));
        return received;
    }
    std::string report(const char* id, const std::string& body) {
        received.clear();
        display->recv(message(id, body));
        return received;
    }
    // Creates an application "app", its screen "scr", and there the page "pg" with a button and a
    // key.
    void draw() {
        request("at", "<attach><name>phone</name></attach>");
        const struct {
            const char* id;
            const char* holder;
            const char* body;
        } objects[] = {
            {"a", "at", "<create_app><new>app</new></create_app>"},
            {"b", "app", "<create_screen><new>scr</new></create_screen>"},
            {"c", "scr", "<create_page><new>pg</new></create_page>"},
            {"d", "pg", "<create_button><new>btn</new></create_button>"},
            {"e", "pg", "<create_fkey><new>key</new></create_fkey>"},
        };
        for (const auto& [id, holder, body] : objects) {
            expect_object(id);
            request(holder, body);
        }
        received.clear();
    }

    kernel_answers kernel;
    far_application application;
    far_display* display;
};

} // namespace

TEST_F(forms_link, sends_requests_to_the_display) {
    const struct {
        const char* id;
        const char* request;
        const char* received;
        const char* new_object = "0";
    } cases[] = {
        {"at", "<attach><name>phone</name></attach>",
         "display 1: <wake_up><backlight_level>15</backlight_level></wake_up>\n"},
        {"at", "<attach><name>phone</name></attach>", ""},
        {"at",
         "<create_app><new>app</new><app_type>7</app_type><position>-1</position></create_app>",
         "display 1: <create_app><new>a</new><app_type>7</app_type><position>-1</position>"
         "</create_app>\n",
         "a"},
        {"at", "<create_app><new>app</new></create_app>", ""},
        {"at", "<create_app/>", ""},
        {"at", "<activate_app><app>app</app></activate_app>",
         "display 1: <activate_app><app>a</app></activate_app>\n"},
        {"at", "<show_app><app>app</app></show_app>",
         "display 1: <show_app><app>a</app></show_app>\n"},
        {"at", "<show_app><app>at</app></show_app>", ""},
        {"at", "<show_app/>", ""},
        {"at", "<dimm_down/>",
         "display 1: <dimm_down><backlight_level>0</backlight_level></dimm_down>\n"},
        {"at", "<dimm_down><backlight_level>101</backlight_level></dimm_down>", ""},
        {"at", "<wake_up/>", ""},
        {"at", "<wake_up><backlight_level>100</backlight_level></wake_up>",
         "display 1: <wake_up><backlight_level>100</backlight_level></wake_up>\n"},
        {"at", "<test_mode><test_mode>true</test_mode></test_mode>",
         "display 1: <test_mode><test_mode>true</test_mode></test_mode>\n"},
        {"at", "<draw_test_ext><pattern>2</pattern><data>a&lt;b</data></draw_test_ext>",
         "display 1: <draw_test_ext><pattern>2</pattern><data>a&lt;b</data></draw_test_ext>\n"},

        {"app", "<create_screen><new>s&amp;1</new><title>Hello</title></create_screen>",
         "display a: <create_screen><new>b</new><title>Hello</title></create_screen>\n", "b"},
        {"s&amp;1", "<create_page><new>p</new><options>5</options></create_page>",
         "display b: <create_page><new>c</new><options>5</options><title/></create_page>\n", "c"},
        {"p", "<activate_page/>", "display c: <activate_page/>\n"},
        {"p", "<change_title><title>News</title></change_title>",
         "display c: <change_title><title>News</title></change_title>\n"},
        {"p", "<change_title/>", ""},

        {"p", "<create_button><new>b</new><options>1</options><title>OK</title></create_button>",
         "display c: <create_button><new>d</new><options>1</options><title>OK</title>"
         "</create_button>\n",
         "d"},
        {"b", "<set_title><title>No</title></set_title>",
         "display d: <set_title><title>No</title></set_title>\n"},
        {"b", "<set_subtitle/>", "display d: <set_subtitle><subtitle/></set_subtitle>\n"},
        {"b", "<set_symbol><symbol>9</symbol><opacity>100</opacity></set_symbol>",
         "display d: <set_symbol><symbol>9</symbol><opacity>100</opacity></set_symbol>\n"},
        {"p", "<create_fkey><new>k</new><id>3</id></create_fkey>",
         "display c: <create_fkey><new>e</new><id>3</id></create_fkey>\n", "e"},
        {"p", "<destroy_controls/>", "display c: <destroy_controls/>\n"},

        {"p", "<destroy_page/>",
         "display c: <destroy_page/>\n"
         "application b: <forms_event><event_type>4011</event_type><event_size>8</event_size>"
         "</forms_event>\n"
         "application k: <forms_event><event_type>4011</event_type><event_size>8</event_size>"
         "</forms_event>\n"
         "application p: <forms_event><event_type>4011</event_type><event_size>8</event_size>"
         "</forms_event>\n"},
        {"s&amp;1", "<create_page><new>p</new></create_page>",
         "display b: <create_page><new>f</new><options>0</options><title/></create_page>\n", "f"},
    };
    for (const auto& c : cases) {
        expect_object(c.new_object);
        EXPECT_EQ(request(c.id, c.request), c.received) << c.request;
    }
}

TEST_F(forms_link, updates_only_changed_parts_of_a_key) {
    draw();
    const std::string nothing_else = "<pickup/><presence/><icon/><lamp><mode>0</mode></lamp>";
    const std::string long_text(40, 'x');
    const struct {
        std::string request;
        std::string received; // the update that the display then receives
    } cases[] = {
        {"", ""}, // the key as created
        {"<label><show>1</show></label>",
         "<label><type>0</type><show>1</show></label><partner/>" + nothing_else},
        {"<label><show>1</show></label>", ""},
        {"<label><text>" + long_text +
             "</text><on_icon>Coffee</on_icon><off_icon>tea</off_icon></label>",
         "<label><type>0</type><show>0</show><text>" + long_text.substr(0, 31) +
             "</text><on_icon>coffee</on_icon></label><partner/>" + nothing_else},
        {"<partner><display>1</display><inbound_call>2</inbound_call><cgpn>11</cgpn><cfpn>12</cfpn>"
         "<activity_text_id>3</activity_text_id><presence_note>Lunch</presence_note></partner>",
         "<label><type>0</type><show>0</show></label>"
         "<partner><display>1</display><inbound_call>1</inbound_call><cgpn>11</cgpn>"
         "<cfpn>12</cfpn><activity_text_id>3</activity_text_id>"
         "<presence_note>Lunch</presence_note></partner>" +
             nothing_else},
        {"<icon><name>bone-flat</name></icon><lamp><mode>4</mode></lamp>",
         "<label><type>0</type><show>0</show></label><partner/><pickup/><presence/>"
         "<icon><name>bone-flat</name></icon><lamp><mode>4</mode></lamp>"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(request("key", "<update>" + c.request + "</update>"),
                  c.received.empty() ? "" : "display e: <update>" + c.received + "</update>\n");
}

TEST_F(forms_link, sends_reports_to_the_application) {
    draw();
    const struct {
        const char* id;
        int type;
        const char* fields;
        const char* received;
    } cases[] = {
        {"a", 4000, "<up>true</up><idle>1</idle>",
         "app: <forms_event><event_type>4000</event_type><event_size>10</event_size>"
         "<up>true</up><idle>false</idle>"},
        {"a", 4009, "<code>65</code><flag>1</flag><bank>2</bank>",
         "app: <forms_event><event_type>4009</event_type><event_size>11</event_size>"
         "<code>65</code><flag>1</flag><bank>2</bank>"},
        {"b", 4005, "<discard>true</discard>",
         "scr: <forms_event><event_type>4005</event_type><event_size>9</event_size>"
         "<discard>true</discard>"},
        {"c", 4007, "<up>true</up>",
         "pg: <forms_event><event_type>4007</event_type><event_size>99</event_size>"},
        {"d", 4006, "<long_press>true</long_press>",
         "btn: <forms_event><event_type>4006</event_type><event_size>13</event_size>"
         "<long_press>true</long_press>"},
        {"d", 4005, "<discard>true</discard>", // "discard" isn't valid for a button
         "btn: <forms_event><event_type>4005</event_type><event_size>99</event_size>"
         "<discard>false</discard>"},
        {"e", 4006, "",
         "key: <forms_event><event_type>4006</event_type><event_size>13</event_size>"
         "<long_press>false</long_press>"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(report(c.id, lib_string("<forms_event><event_type>%i</event_type>"
                                          "<event_size>99</event_size>%s</forms_event>",
                                          c.type, c.fields)),
                  lib_string("application %s</forms_event>\n", c.received));
}

TEST_F(forms_link, objects_end_once) {
    draw();
    const char* const gone = "<forms_event><event_type>4011</event_type><event_size>8</event_size>"
                             "</forms_event>";
    EXPECT_EQ(report("d", "<delete/>"), lib_string("application btn: %s\n", gone));
    EXPECT_EQ(report("d", "<delete/>"), "");
    // When a page is deleted, the application's objects on it are deleted, too.
    EXPECT_EQ(report("c", gone),
              lib_string("application pg: %s\ndisplay e: <destroy_control/>\n", gone));
    EXPECT_EQ(report("c", gone), "");
    EXPECT_EQ(request("pg", "<activate_page/>"), "");
    EXPECT_EQ(report("e", gone), lib_string("application key: %s\n", gone));
    EXPECT_EQ(request("scr", "<destroy_screen/>"),
              lib_string("display b: <destroy_screen/>\napplication scr: %s\n", gone));
}

TEST_F(forms_link, ignores_messages_that_are_invalid_or_for_others) {
    draw();
    const std::string call = "<s:Body><show_app><app>app</app></show_app></s:Body></s:Envelope>";
    const std::string header = "<s:Envelope><s:Header><RelatesTo>at</RelatesTo></s:Header>";
    const packet messages[] = {
        {},
        packet("\x01\x02"),
        packet(header + call.substr(0, call.size() - 1)),
        packet("<s:Envelope>" + call),
        packet(header + "<s:Body/></s:Envelope>"),
        packet("<s:Envelope><s:Header><RelatesTo/></s:Header>" + call),
        packet("<Letter><Header><RelatesTo>at</RelatesTo></Header><Body><show_app/></Body></"
               "Letter>"),
        packet(header + std::string(9999, ' ') + call),
        message("other", "<attach><name>FAX</name></attach>"),
        message("other", "<create_app><new>x</new></create_app>"),
        message("a", "<forms_properties><num_fkeys>1</num_fkeys></forms_properties>"),
    };
    for (const packet& m : messages) {
        application.recv(m);
        display->recv(m);
        EXPECT_EQ(received, "") << m.str();
    }
    application.recv(packet(header + call));
    EXPECT_EQ(received, "display 1: <show_app><app>a</app></show_app>\n");
    request("key", "<press/>");
    EXPECT_EQ(kernel.debug, "soap_forms_fkey::recv(press) unknown method name");
}

TEST_F(forms_link, survives_the_loss_of_either_link) {
    draw();
    constexpr const char* state = "application app: <forms_event><event_type>4000</event_type>"
                                  "<event_size>10</event_size><up>%s</up><idle>false</idle>"
                                  "</forms_event>\n";
    display->detach();
    EXPECT_EQ(received, lib_string(state, "false"));
    EXPECT_EQ(report("1", "<forms_properties><num_fkeys>8</num_fkeys></forms_properties>"),
              "display 1: <create_app><new>a</new><app_type>0</app_type><position>0</position>"
              "</create_app>\n" +
                  lib_string(state, "true"));
    EXPECT_EQ(display->get_properties()->function_keys, 8u);

    received.clear();
    application.detach();
    EXPECT_EQ(request("at", "<show_app><app>app</app></show_app>"), "");
    EXPECT_EQ(request("at", "<attach><name>phone</name></attach>"),
              "display 1: <wake_up><backlight_level>15</backlight_level></wake_up>\n"
              "application at: <forms_properties><num_fkeys>8</num_fkeys></forms_properties>\n");
    EXPECT_TRUE(mem_client_count_is("soap_forms_fkey", 0) &&
                mem_client_count_is("forms_soap_fkey", 0));
}

TEST_F(forms_link, buttons_with_symbols_can_be_added_later) {
    struct idle_user final : forms_user {
        void forms_event(forms_object&, const forms_event_record&) override {}
    } user;
    expect_object("2");
    forms_app& app = display->create_app(0, 0, user);
    expect_object("3");
    forms_screen& screen = app.create_screen("", user);
    expect_object("4");
    forms_page& page = *screen.create_page(0, "", user);
    expect_object("5");
    received.clear();

    std::vector<forms_page::button_entry> later;
    EXPECT_EQ(page.add_button(1, "Later", 7, &later, user), nullptr);
    EXPECT_TRUE(later.size() == 1 && later[0].symbol == 7 && later[0].title == "Later");
    EXPECT_EQ(received, "");
    EXPECT_NE(page.add_button(1, "Now", 7, nullptr, user), nullptr);
    EXPECT_EQ(received,
              "display 4: <create_button><new>5</new><options>1</options><title>Now</title>"
              "</create_button>\n"
              "display 5: <set_symbol><symbol>7</symbol><opacity>100</opacity>"
              "</set_symbol>\n");
    display->destroy_app(app);
}

TEST_F(forms_link, requests_to_an_absent_display_do_not_pile_up) {
    const char* const line[] = {"forms_phys", "KEYS"};
    application.cmd(line);
    forms2* keys = forms_lookup(application, "KEYS");
    for (int i = 0; i <= 10'000; ++i)
        keys->wake_up(15);
    event_recorder<> link;
    link.send(dynamic_cast<serial&>(*application.find_entity("KEYS")), ph_event_activate{});
    serial_queue_run();
    EXPECT_EQ(link.events.size(), 2u); // the link also sends a greeting
}
