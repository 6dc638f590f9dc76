#include "test/unit/dect/master/peer_messages.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

struct mobility_rig : dect_master_rig {
    explicit mobility_rig(const std::string& mode = "ACTIVE")
        : dect_master_rig("/mm-name campus /mm-ip 192.0.2.40 /id 7 /mode " + mode, stacks::played,
                          "1 TEST IP4 AIRSYNC", {{"MM-PWD", "secret"}}) {}

    fake_signaling& link() { return radios().signaling_of("DECTMASTER-SIG-MOBMASTER"); }
    void send(event e) {
        link().send_bound(std::move(e));
        serial_queue_run();
    }
    void send(std::string_view xml) { send(ras_event_tarvelonics_data{.data = packet(xml)}); }
    std::string received() {
        std::string lines;
        for (event& e : link().events)
            if (auto* data = e.as<ras_event_tarvelonics_data>(); data && data->data)
                lines += std::exchange(data->data, {}).str() + '\n';
        return lines;
    }
    // Adds a radio that has its own id, like the radios of a member system.
    dect_test_radio radio(const std::string& name) {
        const dect_test_radio made = add_radio(name, ":" + name);
        std::ignore = made.received();
        return made;
    }
};

size_t count(std::string_view text, std::string_view part) {
    size_t found = 0;
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; ++at)
        ++found;
    return found;
}

} // namespace

TEST(mobility_link, sends_all_handsets_to_the_mobility_master_in_portions) {
    mobility_rig rig;
    for (int i = 0; i < 120; ++i)
        rig.add_handset(lib_string("user %u", i), std::to_string(100 + i),
                        lib_string("00001000%04u", i));
    rig.send(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 40)});
    const std::string first = rig.received();
    EXPECT_EQ(first.substr(0, first.find(" key")), "<master id=\"7\" name=\"DECT\"");
    EXPECT_NE(first.find("<master cmd=\"config\" pari-active=\"false\""), std::string::npos);
    EXPECT_NE(first.find("<master cmd=\"info\" device-name="), std::string::npos);
    EXPECT_EQ(count(first, "<ep "), 50u);
    run_for(49);
    EXPECT_EQ(rig.received(), "");
    run_for(1);
    EXPECT_EQ(count(rig.received(), "<ep "), 50u);
    run_for(50);
    const std::string last = rig.received();
    EXPECT_EQ(count(last, "<ep "), 20u);
    EXPECT_EQ(last.substr(last.find('\n') + 1), "<master endpoints-complete=\"true\"/>\n");

    rig.send(ras_event_registration_down{.reason = 1});
    add_anonymous(rig, 1);
    EXPECT_EQ(rig.received(), "");
}

TEST(mobility_link, passes_answers_on_to_the_radio_that_asked) {
    static constexpr const char* rows[][2] = {
        {"<mobmaster cmd=\"response\"><ep ref=\"a-1\" ipei=\"000010000011\" ck-request=\"true\" "
         "name=\"EAST\" key=\"0102\" ip=\"192.0.2.50\" alt-ip=\"192.0.2.51\"/></mobmaster>",
         "<master cmd=\"response\"><ep ipei=\"000010000011\" ck-request=\"true\" name=\"EAST\" "
         "key=\"0102\" ip=\"192.0.2.50\" alt-ip=\"192.0.2.51\"/></master>\n"},
        {"<mobmaster cmd=\"response\"><master ref=\"a-1\" id=\"8\" name=\"EAST\" "
         "ip=\"192.0.2.50\"/></mobmaster>",
         "<master cmd=\"response\"><master id=\"8\" name=\"EAST\" ip=\"192.0.2.50\"/></master>\n"},
        {"<mobmaster cmd=\"response\"><ck ref=\"a-1\" ipei=\"000010000011\" cki=\"0012\"/>"
         "</mobmaster>",
         "<ck_ack ipei=\"000010000011\" index=\"0012\"/>\n"},
        {"<mobmaster cmd=\"response\"><ep ref=\"a-1\" ipei=\"000010000011\" unknown=\"true\"/>"
         "</mobmaster>",
         "<master cmd=\"reject\"><ep ipei=\"000010000011\"/></master>\n"},
        {"<mobmaster cmd=\"response\"><ep ref=\"c-3\" ipei=\"000010000011\" unknown=\"true\"/>"
         "</mobmaster>",
         ""},
    };
    mobility_rig rig;
    rig.send(ras_event_registration_up{});
    const dect_test_radio asked = rig.radio("a-1"), other = rig.radio("b-2");
    for (const auto& [reported, received] : rows) {
        rig.send(reported);
        EXPECT_EQ(asked.received(), received) << reported;
        EXPECT_EQ(other.received(), "");
    }
}

TEST(mobility_link, asks_for_what_this_system_doesnt_know) {
    mobility_rig rig;
    rig.send(ras_event_registration_up{});
    const dect_test_radio radio = rig.radio("a-1");
    std::ignore = rig.received();
    radio.send(radio_request{.id = "9"});
    radio.send(cki_request{.ipei = "000010000077"});
    radio.send(cki_cancel{.ipei = "000010000077", .cki = "0042"});
    EXPECT_EQ(rig.received(),
              "<master cmd=\"request\"><master id=\"9\" ref=\"a-1\"/></master>\n"
              "<master cmd=\"request\"><ck ipei=\"000010000077\" ref=\"a-1\"/></master>\n"
              "<master cmd=\"request\"><cc ipei=\"000010000077\" cki=\"0042\"/></master>\n");
}

TEST(mobility_link, a_handset_that_has_moved_to_another_system_is_forgotten) {
    mobility_rig rig;
    add_anonymous(rig, 2);
    rig.send(ras_event_registration_up{});
    rig.send("<mobmaster cmd=\"delete\"><ep ipei=\"000010000001\"/></mobmaster>");
    EXPECT_EQ(count_anonymous(rig), 1u);
}

TEST(mobility_link, an_old_standby_address_is_dropped) {
    mobility_rig rig;
    rig.send(ras_event_registration_up{});
    const dect_test_radio standby = rig.register_at(
        "DECT", "MASTER-STANDBY:box-2", {.addr = ip_addr::v4(192, 0, 2, 30), .authenticated = 1});
    std::ignore = rig.received();
    constexpr char remove[] =
        "<mobmaster cmd=\"delete-standby-ip\"><master ip=\"192.0.2.30\"/></mobmaster>";
    rig.send(remove);
    EXPECT_EQ(rig.vars.value("MASTER", "STANDBY"), "192.0.2.30") << "it is registered";
    standby.leave();
    EXPECT_NE(rig.received().find("check-standby-ip"), std::string::npos);
    rig.send(remove);
    EXPECT_EQ(rig.vars.value("MASTER", "STANDBY"), "(none)");
}

// Only the active master registers at the mobility master.
TEST(mobility_link, follows_the_role) {
    mobility_rig rig("STANDBY /pri-ip 192.0.2.9");
    EXPECT_EQ(rig.radios().count("DECTMASTER-SIG-MOBMASTER"), 0u);
    fake_signaling& primary = rig.radios().signaling_of("DECTMASTER-STANDBY");
    primary.send_bound(ras_event_registration_down{.reason = 1});
    serial_queue_run();
    rig.send(ras_event_registration_up{});
    primary.send_bound(ras_event_registration_up{});
    serial_queue_run();
    EXPECT_EQ(rig.radios().count("DECTMASTER-SIG-MOBMASTER"), 0u);
}

TEST(mobility_link, stores_its_password_in_16_bytes) {
    mobility_rig rig;
    rig.command("form /mm-pwd other");
    EXPECT_EQ(rig.vars.value("MASTER", "MM-PWD"), "other" + std::string(11, '\0'));
}

} // namespace tarv_os
