#include "common/dect/protocol/dect_message.h"

#include "common/voip/ras_event.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

octets bytes(std::initializer_list<uint8_t> from) {
    return octets(byte_view(from.begin(), from.size()));
}

const handset_entry full_entry{.ipei = "000040123456",
                               .display = "Ann & Bob",
                               .pin = "4711",
                               .subscription = bytes({1, 0xab}),
                               .subscribing = true,
                               .cki = "01ff",
                               .cipher_key = bytes({0xde, 0xad}),
                               .e164 = "23",
                               .fc = "dnd=1",
                               .anonymous = true,
                               .time_stamp = 5'000'000'000,
                               .master_id = "7",
                               .mcid = "m",
                               .user_assigned = true,
                               .hot_desk = true};
const handset_entry plain_entry{.ipei = "000040123457"};
constexpr char full_ep[] =
    R"(<ep ipei="000040123456" dsp="Ann &amp; Bob" pin="4711" subscription="01ab" subscribing="1")"
    R"( early-encryption="1" cki="01ff" ciph="dead" e164="23" fc="dnd=1" anonymous="1")"
    R"( ts="5000000000" master-id="7" mcid="m" user-assigned="1" mihotdesk="1"/>)";
constexpr char plain_ep[] = R"(<ep ipei="000040123457" dsp="" pin=""/>)";

const ip_addr primary = ip_addr::v4(192, 0, 2, 1), standby = ip_addr::v4(192, 0, 2, 2);

struct message_row {
    dect_message message;
    std::string text;
};

// One message of each kind, and more where members may be missing.
std::vector<message_row> all_messages() {
    return {
        {users_subscription{"000040123456", true, bytes({1, 2}), "0002", bytes({3})},
         R"(<users cmd="subscription" ipei="000040123456" login="true" subs="0102" cki="0002" ciph="03"/>)"},
        {users_subscription{.ipei = "1"}, R"(<users cmd="subscription" ipei="1"/>)"},
        {users_request{.all = true, .sys_config = true},
         R"(<users cmd="request" all="true" sys-config="true"/>)"},
        {users_handsets{users_command::add_anon, false, false, {full_entry, plain_entry}},
         std::string(R"(<users cmd="add-anon">)") + full_ep + plain_ep + "</users>"},
        {users_handsets{.command = users_command::del_all_anon}, R"(<users cmd="del-all-anon"/>)"},
        {users_handsets{users_command::overwrite, true, true, {plain_entry}},
         std::string(R"(<users cmd="overwrite" first="true" last="true">)") + plain_ep +
             "</users>"},
        {users_handsets{users_command::remove, false, false, {plain_entry}},
         std::string(R"(<users cmd="delete">)") + plain_ep + "</users>"},
        {users_sys_config{packet(R"(<dect ac="1"><coder name="G711A"/></dect>)")},
         R"(<users cmd="sys-config"><dect ac="1"><coder name="G711A"/></dect></users>)"},
        {users_text{"hello"}, R"(<users cmd="message" message="hello"/>)"},

        {radio_request{.ipei = "1", .ar_request = true, .ck_request = true, .id = "9"},
         R"(<radio cmd="request" ipei="1" ar-request="true" ck-request="true" id="9"/>)"},
        {radio_request{.startup_config = true}, R"(<radio cmd="request" startup-config="true"/>)"},
        {radio_status{.info = "i",
                      .dect_version = "v",
                      .busy = true,
                      .sync = radio_sync{false, "3", "0", 0},
                      .region_code = "",
                      .stats = radio_counters{1, 2, 3, 4'000'000'000}},
         R"(<radio busy="true" info="i" dect-version="v"><sync prim="3" alt="0" state="0"/>)"
         R"(<info region-code=""/><stats calls-in="1" calls-out="2" ho="3" ho-failed="4000000000"/>)"
         R"(</radio>)"},
        {radio_status{.sync = radio_sync{.master = true}},
         R"(<radio><sync master="true"/></radio>)"},
        {radio_status{.ldap = "Up", .standby_region_code = "2"},
         R"(<radio ldap="Up" region-code="2"/>)"},
        {handset_location{location_step::update, "1", 0, 1, "p", "s", "o"},
         R"(<lu ipei="1" lang="0" char-coding="1" product-id="p" sw-version="s" oem="o"/>)"},
        {handset_location{.step = location_step::registration, .ipei = "1"}, R"(<lr ipei="1"/>)"},
        {handset_location{.step = location_step::complete, .ipei = "1", .char_coding = 0},
         R"(<lp ipei="1"/>)"},
        {location_cancel{"1", "duplicate"}, R"(<lc ipei="1" error="duplicate"/>)"},
        {location_cancel_confirm{"1"}, R"(<lc_cfm ipei="1"/>)"},
        {handset_added_ack{"1", ""}, R"(<add_ack ipei="1" dsp=""/>)"},
        {mwi_shown{"1", 3}, R"(<mwi ipei="1" ack="3"/>)"},
        {airsync_message{packet("<airsync ><up/></airsync>")}, "<airsync ><up/></airsync>"},
        {cki_request{"1", true}, R"(<ck ipei="1" test-request="true"/>)"},
        {cki_cancel{"1", "0002"}, R"(<cc ipei="1" cki="0002"/>)"},
        {broadcast_count{5}, R"(<radio-bc regs="5"/>)"},

        {cki_answer{"1", "0002", "reused_index"},
         R"(<ck_ack ipei="1" index="0002" error="reused_index"/>)"},
        {handset_reject{{"1", "2"}},
         R"(<master cmd="reject"><ep ipei="1"/><ep ipei="2"/></master>)"},
        {radio_info{.id = "7",
                    .region_code = "",
                    .mirror = true,
                    .pbx_type = "ZUK",
                    .search = dect_directory_search{.server = "192.0.2.9", .subscriber = "1"},
                    .conference_unit = "5",
                    .recording = "",
                    .registration_delay = 10},
         R"(<master cmd="info" id="7" region-code="" mode="mirror" pbx-type="ZUK")"
         R"( dev-mm-support="0" conf-unit-number="5" registration-delay="10">)"
         R"(<dir-search search-server="192.0.2.9" dl-subscr="1"/></master>)"},
        {location_answer{.ipei = "1", .roaming = true, .language = 2, .char_coding = 0, .oem = "o"},
         R"(<lu_ack ipei="1" roaming="true" lang="2" char-coding="0" oem="o"/>)"},
        {location_answer{.ipei = "1", .error = "one_pending"},
         R"(<lu_ack ipei="1" error="one_pending"/>)"},
        {referral_message{{{.ipei = "1",
                            .ar_request = true,
                            .name = "DECT",
                            .key = bytes({1}),
                            .addr = primary,
                            .alternate = standby,
                            .cki = "0002",
                            .cipher_key = bytes({2})}},
                          {{.id = "8", .name = "other", .addr = primary}}},
         R"(<master cmd="response"><ep ipei="1" ar-request="true" name="DECT" key="01")"
         R"( ip="192.0.2.1" alt-ip="192.0.2.2" cki="0002" ciph="02"/>)"
         R"(<master id="8" name="other" ip="192.0.2.1"/></master>)"},
        {idle_display_message{"1", "Ann"}, R"(<idle_dsp_upd pun="1" txt="Ann"/>)"},
        {radio_setup{.master = primary,
                     .name = "DECT",
                     .password = "secret",
                     .device_name = "lobby",
                     .alternate_master = standby,
                     .radio_id = "3",
                     .sync_master = "1",
                     .variables = {{"CMD0", "KCMD", "<x/>"}, {"A", "B", "", 5, 2}}},
         R"(<config master-ip="192.0.2.1" name="DECT" pwd="secret" device-name="lobby")"
         R"( alt-master="192.0.2.2" radio-id="3" sync-master="1"><vars>)"
         R"(<var module-name="CMD0" name="KCMD" value="&lt;x/&gt;"/>)"
         R"(<var module-name="A" name="B" value="" flags="5" index="2"/></vars></config>)"},
        {standby_radio{standby_command::update, "r", "3"},
         R"(<standby cmd="update" name="r" value="3"/>)"},
        {standby_radio{}, R"(<standby cmd="init"/>)"},

        {mobility_options{.early_encryption = true},
         R"(<master cmd="config" pari-active="false" early-encryption="true"/>)"},
        {mobility_complete{}, R"(<master endpoints-complete="true"/>)"},
        {mobility_info{"d", "v", packet(R"(<standbys><standby name="s"/></standbys>)")},
         R"(<master cmd="info" device-name="d" version="v"><standbys><standby name="s"/>)"
         R"(</standbys></master>)"},
        {mobility_handsets{mobility_command::add,
                           {{"1", "0002", bytes({1}), true, true}, {.ipei = "2"}}},
         R"(<master cmd="add"><ep ipei="1" cki="0002" ciph="01" subs="true" anonymous="true"/>)"
         R"(<ep ipei="2"/></master>)"},
        {mobility_subscriptions{{{"1", true}}},
         R"(<master cmd="subscribe"><ep ipei="1" complete="true"/></master>)"},
        {mobility_identity{.id = "7", .key = bytes({1}), .alternate = standby},
         R"(<master id="7" name="" key="01" alt-ip="192.0.2.2"/>)"},
        {mobility_identity{.delete_registrations_of = "s", .check_standby = {}},
         R"(<master id="" name="" key="" alt-ip="::" cmd="delete-regs"><master name="s"/></master>)"},
        {mobility_identity{.check_standby = standby},
         R"(<master id="" name="" key="" alt-ip="::" cmd="check-standby-ip">)"
         R"(<master ip="192.0.2.2"/></master>)"},
        {mobility_handset_request{"1", "r", false, true},
         R"(<master cmd="request"><ep ipei="1" ref="r" ck-request="true"/></master>)"},
        {mobility_master_request{"8", "r"},
         R"(<master cmd="request"><master id="8" ref="r"/></master>)"},
        {mobility_cki_request{"1", "r"},
         R"(<master cmd="request"><ck ipei="1" ref="r"/></master>)"},
        {mobility_cki_cancel{"1", "0002"},
         R"(<master cmd="request"><cc ipei="1" cki="0002"/></master>)"},
        {mobmaster_response{{{.radio = "r", .ipei = "1", .unknown = true}},
                            {{.radio = "r", .id = "8"}},
                            {{"r", "1", "0002", nullptr}}},
         R"(<mobmaster cmd="response"><ep ref="r" ipei="1" unknown="true"/>)"
         R"(<master ref="r" id="8"/><ck ref="r" ipei="1" cki="0002"/></mobmaster>)"},
        {mobmaster_registration{false, "full"}, R"(<mobmaster cmd="registration" error="full"/>)"},
        {mobmaster_delete{{"1"}}, R"(<mobmaster cmd="delete"><ep ipei="1"/></mobmaster>)"},
        {mobmaster_subscriptions{{{"1", false}}},
         R"(<mobmaster cmd="subscribe"><ep ipei="1"/></mobmaster>)"},
        {mobmaster_delete_standby{{standby}},
         R"(<mobmaster cmd="delete-standby-ip"><master ip="192.0.2.2"/></mobmaster>)"},

        {mirror_message{mirror_command::info, "d", "v", primary, mirror_state::active, 1000, "s"},
         R"(<master-mirror device-name="d" version="v" cmd="info" connected-ip="192.0.2.1")"
         R"( state="active" active-ts="1000" serial-no="s"/>)"},
        {mirror_message{mirror_command::user_data_start, "d", "v", primary, mirror_state::inactive,
                        0, ""},
         R"(<master-mirror cmd="user-data-start" device-name="d" version="v")"
         R"( connected-ip="192.0.2.1" state="inactive" active-ts="0"/>)"},
        {mirror_message{.command = mirror_command::user_data_complete},
         R"(<master-mirror cmd="user-data-complete"/>)"},
    };
}

std::optional<dect_message> read(std::string_view text) {
    return read_dect_message(packet(text));
}

std::string written_again(std::string_view text) {
    const std::optional<dect_message> message = read(text);
    return message ? write_dect_message(*message).str() : "not read";
}

} // namespace

TEST(dect_message, is_written_read_and_truncated) {
    std::set<size_t> kinds;
    for (const auto& [message, text] : all_messages()) {
        SCOPED_TRACE(text);
        kinds.insert(message.index());
        EXPECT_EQ(write_dect_message(message).str(), text);
        const std::optional<dect_message> again = read(text);
        ASSERT_TRUE(again);
        EXPECT_EQ(again->index(), message.index());
        EXPECT_EQ(write_dect_message(*again).str(), text);
        for (size_t n = 0; n < text.size(); ++n)
            EXPECT_FALSE(read(std::string_view(text).substr(0, n))) << "cut at " << n;
    }
    EXPECT_EQ(kinds.size(), std::variant_size_v<dect_message>);
    EXPECT_EQ(std::get<users_handsets>(*dect_message_as<users_message>(
                  read(R"(<users cmd="add">)" + std::string(full_ep) + "</users>"))),
              (users_handsets{users_command::add, false, false, {full_entry}}));
}

TEST(dect_message, accepts_what_peers_may_write) {
    const struct {
        const char *text, *means;
    } rows[] = {
        {"<radio ldap='Up' busy='false' cmd='what'><stats calls-in='0x10'/></radio>",
         R"(<radio ldap="Up"><stats calls-in="16" calls-out="0" ho="0" ho-failed="0"/></radio>)"},
        {"<master cmd='info'/>", R"(<master cmd="info" dev-mm-support="0"/>)"},
        {"<mwi ipei='1' ack='010'/>", R"(<mwi ipei="1" ack="8"/>)"},
        {"<users cmd='subscription' ipei='1' subs='01xx' ciph='"
         "000102030405060708090a0b0c0d0e0f10'/>",
         R"(<users cmd="subscription" ipei="1" subs="01" ciph="000102030405060708090a0b0c0d0e0f"/>)"},
        {"<users cmd='add'><ep/><other/></users>",
         R"(<users cmd="add"><ep ipei="" dsp="" pin=""/></users>)"},
        {"<mobmaster cmd='delete'><ep/><ep ipei='2'/></mobmaster>",
         R"(<mobmaster cmd="delete"><ep ipei="2"/></mobmaster>)"},
        {"<master-mirror cmd='info' state='odd' active-ts='1'/>",
         R"(<master-mirror cmd="info" active-ts="1"/>)"},
    };
    for (const auto& [text, means] : rows)
        EXPECT_EQ(written_again(text), means) << text;

    for (const char* ignored :
         {"", "text", "<lu/>", "<users/>", "<users cmd='odd'/>", "<add_ack ipei='1'/>",
          "<mwi ipei='1'/>", "<config master-ip='0.0.0.0' name='n' pwd='p'/>",
          "<config master-ip='192.0.2.1' name='n'/>", "<master/>", "<master cmd='odd' id='1'/>",
          "<master cmd='request'/>", "<master-mirror/>", "<other/>"})
        EXPECT_FALSE(read(ignored)) << ignored;
}

TEST(dect_message, batch_fits_its_receiver) {
    handset_entry handset{.ipei = "000040123456", .display = std::string(96, '&')};
    users_batch batch(users_command::overwrite, 10);
    while (batch.add(handset))
        ;
    EXPECT_EQ(batch.handsets().size(), 3U);
    users_handsets message = batch.take();
    message.first = message.last = true;
    const packet written = write_dect_message(message);
    EXPECT_LE(written.length(), max_dect_message);
    EXPECT_TRUE(read_dect_message(written));

    users_batch small(users_command::add_anon, 10);
    while (small.add(plain_entry))
        ;
    EXPECT_EQ(small.handsets().size(), 10U);

    mobility_batch keys(mobility_command::add, 50);
    while (keys.add({.ipei = "000040123456", .cki = "0002", .cipher_key = bytes({1, 2, 3, 4})}))
        ;
    EXPECT_EQ(keys.handsets().size(), 38U);
    EXPECT_TRUE(read_dect_message(write_dect_message(keys.take())));

    users_batch large(users_command::add, 10);
    handset.fc = std::string(3000, 'x');
    EXPECT_TRUE(large.add(handset));
    EXPECT_FALSE(large.add(plain_entry));
}

TEST(dect_message, hides_secrets_in_traces) {
    EXPECT_FALSE(event(ras_event_tarvelonics_data{.data = packet("<users/>")}).data());
}
