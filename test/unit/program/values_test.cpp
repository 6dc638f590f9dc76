#include "test/values.h"

#include "common/os/file_events.h"
#include "common/os/module.h"
#include "common/protocol/ldap/ldap_event.h"
#include "common/voip/channel_event.h"
#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"
#include "common/voip/ph_event.h"
#include "common/voip/ras_event.h"
#include "common/voip/sig_event.h"
#include "common/voip/signaling.h"
#include "test/unit/event_check.h"
#include "test/unit/hex.h"

#include <set>

using namespace tarv_os;

namespace {

struct named : test_object {
    serial* own = nullptr;

    explicit named(const char* name) : test_object(name) {}
    void exe(const script_element&) override {}
    serial* get_serial() override { return own; }
};

} // namespace

// ---- Attributes

TEST(values, numbers_are_c_numbers_truncated_to_their_field) {
    const script_element e = element_of("<e a='0x1ff' b='017' c='-2' d='12 apples' e='none'/>");
    uint8_t u8 = 0;
    test_read_attr_u8(u8, e, "a");
    EXPECT_EQ(u8, 0xff);
    uint16_t u16 = 0;
    test_read_attr_u16(u16, e, "b");
    EXPECT_EQ(u16, 15);
    int16_t i16 = 0;
    test_read_attr_i16(i16, e, "c");
    EXPECT_EQ(i16, -2);
    uint32_t u32 = 0;
    test_read_attr_u32(u32, e, "d");
    EXPECT_EQ(u32, 12u);
    int32_t i32 = 7;
    test_read_attr_i32(i32, e, "absent");
    EXPECT_EQ(i32, 7);
    test_read_attr_i32(i32, e, "e");
    EXPECT_EQ(i32, 0);
}

TEST(values, interface_names_are_truncated_to_their_field) {
    id8 name{};
    test_read_attr_id8(name, element_of("<e a='ETHERNET'/>"), "a");
    EXPECT_STREQ(name.data(), "ETHERNE");
}

TEST(values, addresses_of_both_families) {
    const script_element e = element_of("<e a='192.0.2.1' b='[2001:db8::1]' c='2001:db8::1/64'/>");
    ip_addr address;
    test_read_attr_addr(address, e, "a");
    EXPECT_EQ(address, ip_addr::v4(192, 0, 2, 1));
    ip_addr bracketed, strict;
    test_read_attr_addr(bracketed, e, "b");
    test_read_attr_ip6(strict, e, "c");
    EXPECT_EQ(lib_string("%a", strict), "2001:db8::1");
    EXPECT_EQ(bracketed, strict);
}

TEST(values, flag_lists_join_constants_and_numbers) {
    struct {
        const char* list;
        uint64_t flags;
    } const cases[] = {
        {"SOCKET_OPTION_DNS|SOCKET_OPTION_KEEPALIVE|0x100", 0x160},
        {"SOCKET_OPTION_DNS | 1", 1}, // blanks are read as part of a name
        {"VOIP_OPTION_OPEN_FEDERATION|2", 0x20000000000002},
        {"socket_stream", 0},
        {"presence::dnd", 28},
        {"|4||8|", 12},
        {"", 0},
        {nullptr, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(test_read_flags64(c.list), c.flags) << c.list;
        EXPECT_EQ(test_read_flags(c.list), static_cast<uint32_t>(c.flags)) << c.list;
    }
}

// ---- Variables and serials

TEST(values, a_variable_stores_a_received_value_and_compares_it_later) {
    context_t received = 0x123456789a;
    test_read_attr_var(received, element_of("<e c='$&gt;kept'/>"), "c");
    EXPECT_EQ(received, 0x123456789au);

    context_t other = 5;
    test_read_attr_var(other, element_of("<e c='$never_kept'/>"), "c");
    EXPECT_EQ(other, 5u);
    test_read_attr_var(other, element_of("<e c='$kept'/>"), "c");
    EXPECT_EQ(other, received);
    test_read_attr_var(other, element_of("<e c='0xabcdef0123'/>"), "c");
    EXPECT_EQ(other, 0xabcdef0123u);
    test_read_attr_var(other, element_of("<e c='-1'/>"), "c");
    EXPECT_EQ(other, 0xffffffffu);
}

TEST(values, serials_are_found_while_they_exist) {
    auto one = std::make_unique<serial>("one");
    named object("object"), without("without");
    object.own = one.get();
    serial* field = one.get();
    test_read_attr_serial(field, element_of("<e s='$&gt;one'/>"), "s");
    EXPECT_EQ(test_read_serial("$one"), one.get());
    EXPECT_EQ(test_read_serial("object"), one.get());
    for (const char* nobody :
         {"$nobody", "nobody", "without", "", static_cast<const char*>(nullptr)})
        EXPECT_EQ(test_read_serial(nobody), nullptr);

    one.reset();
    EXPECT_EQ(test_read_serial("$one"), nullptr);
    field = nullptr;
    test_read_attr_serial(field, element_of("<e s='$one'/>"), "s");
    EXPECT_EQ(field, nullptr);
}

// ---- Packets

TEST(values, packets_from_elements) {
    struct {
        const char* element;
        std::string_view bytes;
    } const cases[] = {
        {"<p data='ab'/>", "ab"},
        {"<p data='ab' len='5'/>", "ababa"},
        {"<p data='ab' len='200000'/>", "ab"},
        {"<p type='hex'>41 42\n0a4 x43</p>", "AB\nC"},
        {"<p type='hex' data='x'>41</p>", "xA"},
        {"<p type='text'>\n  one &lt;\n    two  \n  </p>", "one <\n    two  "},
        {"<p type='text'>one\r\n</p>", "one"},
        {"<p type='text'>one  </p>", "one  "},
        {"<p type='nobreak'>\n  one \n\ttwo\r\n  three\n</p>", "one twothree"},
        {"<p type='nobreak'/>", ""},
        {"<p type='json'>{ \"a\" : [ 1, \"&lt;\" ] }</p>", R"({"a":[1,"<"]})"},
        {"<p type='json' data='x'>{</p>", "x"},
        {"<p type='json'/>", ""},
        {"<p type='text'><s/>a<crlf/><cr/><lf/><unknown>b</unknown></p>", " a\r\n\r\n"},
        {"<p type='text'><md5>abc</md5></p>", "900150983cd24fb0d6963f7d28e17f72"},
        {"<p type='text'><sha1 type='hex'>616263</sha1></p>",
         "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"<p type='hex'>20<md5>abc</md5></p>",
         " \x90\x01\x50\x98\x3c\xd2\x4f\xb0\xd6\x96\x3f\x7d\x28\xe1\x7f\x72"},
        {"<p type='text'>q=<urlencode>a b/<s/>\xc3\xbc</urlencode></p>", "q=a+b%2F+%C3%BC"},
        {"<p type='text'><base64encode>user:<md5>abc</md5></base64encode></p>",
         "dXNlcjo5MDAxNTA5ODNjZDI0ZmIwZDY5NjNmN2QyOGUxN2Y3Mg=="},
        {"<p type='text'><rc4 pwd='Key'>Plaintext</rc4></p>", "bbf316e8d940af0ad3"},
        {"<p type='text'><rc4 key='4b6579'>Plaintext</rc4></p>", "bbf316e8d940af0ad3"},
    };
    for (const auto& c : cases) {
        const packet made = test_read_packet(element_of(c.element));
        EXPECT_TRUE(made) << c.element;
        EXPECT_EQ(made.str(), c.bytes) << c.element;
    }
    EXPECT_FALSE(test_read_packet(element_of("<p/>"), packet("default")));
    EXPECT_EQ(test_read_packet({}, packet("default")).str(), "default");
}

TEST(values, rc4_pads_key_and_content) {
    const auto content = [](const char* xml) { return test_read_data(element_of(xml)); };
    EXPECT_EQ(content("<p><rc4 pwd='k' pwd-padding='4' padding='3'>a</rc4></p>"),
              content("<p><rc4 key='6b000000' type='hex'>610000</rc4></p>"));
}

TEST(values, packets_hold_stun_messages) {
    const std::string id = "2112a442b7e7a701bc34d686fa87dfae";
    struct {
        std::string attributes;
        std::string_view hex_begins;
        int length;
    } const cases[] = {
        {"message='REQUEST' id='00000000b7e7a701bc34d686fa87dfae'", "00010008", 28},
        {"message='REQUEST' id='" + id + "' lfrag='a' rfrag='b' password='c' nominated='true'",
         "00010034", 72},
        {"message='RESPONSE' id='" + id + "' addr='192.0.2.1' port='32853'", "01010014", 40},
        {"message='ERROR' id='" + id + "' error='1111'", "01110018", 44},
        {"message='OTHER' id='" + id + "' data='x'", "78", 1},
    };
    for (const auto& c : cases) {
        const packet made = test_read_packet(element_of("<p type='stun' " + c.attributes + "/>"));
        EXPECT_EQ(made.length(), c.length) << c.attributes;
        const std::string digits = hex(made.str());
        EXPECT_TRUE(digits.starts_with(c.hex_begins)) << digits;
        EXPECT_EQ(digits.find(id), c.length > 1 ? 8 : std::string::npos) << digits;
    }
    EXPECT_FALSE(test_read_packet(element_of("<p type='stun' message='REQUEST'/>")));
}

TEST(values, packets_with_different_codes_differ) {
    const packet coded = test_read_packet(element_of("<p data='a' code='QTYPE_SRV'/>"));
    EXPECT_EQ(coded.sort_key(), 33);
    EXPECT_FALSE(test_packet_equal(coded, packet("a")));
    EXPECT_FALSE(test_packet_equal(packet::empty_packet(), packet()));
    EXPECT_TRUE(test_packet_equal(packet(), packet()));
}

// ---- Events

namespace {

enum class colour : uint16_t { red, green };
struct point {
    int x = 0;
    bool operator==(const point&) const = default;
};
void test_read_attr(point& out, const script_element& element, const char* name) {
    test_read_attr_i32(out.x, element, name);
}

struct sample {
    static constexpr event_type type{0x21fe, "SAMPLE"};
    uint32_t number = 0;
    text name;
    uint16_t flags = 0;
    bool on = false;
    colour shade = colour::red;
    point place;
    packet data;
};

const script_form sample_form("test_sample", [](sample& e, script_fields& f) {
    f("number", e.number);
    f("name", e.name, as::always_compared);
    f("flags", e.flags, as::flags | as::not_compared);
    f("on", e.on, as::unless_false);
    f("shade", e.shade);
    f("place", e.place);
    f("data", e.data);
});

} // namespace

TEST(script_form, writes_an_event) {
    const event made =
        read_event(element_of("<test_sample number='7' name='n' flags='SOCKET_RTP|8' "
                              "on='yes' shade='1' place='-3'><data data='x'/>"
                              "</test_sample>"));
    const auto* e = made.as<sample>();
    ASSERT_TRUE(e);
    EXPECT_EQ(e->number, 7u);
    EXPECT_EQ(e->name, "n");
    EXPECT_EQ(e->flags, 10);
    EXPECT_TRUE(e->on);
    EXPECT_EQ(e->shade, colour::green);
    EXPECT_EQ(e->place.x, -3);
    EXPECT_EQ(e->data.str(), "x");
}

TEST(script_form, names_the_first_different_field) {
    const event sent = sample{.number = 7, .name = "n", .data = packet("x")};
    const struct {
        const char *element, *difference;
    } cases[] = {
        {"<test_sample name='n'/>", ""},
        {"<test_sample name='n' number='7' flags='3' on='false'><data data='x'/></test_sample>",
         ""},
        {"<test_sample/>", "name"},
        {"<test_sample number='8'/>", "number"},
        {"<test_sample name='n' on='true'/>", "on"},
        {"<test_sample name='n'><data data='y'/></test_sample>", "data"},
        {"<serial_close/>", "type"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(difference(sent, c.element), c.difference) << c.element;
}

TEST(script_form, shows_a_sent_event_as_the_element_that_matches_it) {
    const struct {
        event sent;
        std::string element;
    } cases[] = {
        {sample{.number = 7,
                .name = "<n>",
                .on = true,
                .shade = colour::green,
                .data = packet(" a & b \r\n \n\n c ")},
         R"(<test_sample number="7" name="&lt;n&gt;" on="true" shade="1"><data type="text">)"
         "<s/>a &amp; b <crlf/><s/><lf/><lf/><s/>c </data></test_sample>"},
        {sample{.data = packet("\xff a")},
         R"(<test_sample><data type="hex">ff2061</data></test_sample>)"},
        {file_event_open{.name = "a", .flags = file_flag::read | file_flag::create},
         R"(<file_open flags="RC" name="a"/>)"},
        {file_event_seek_result{.result = file_result::not_found},
         R"(<file_seek_result result="not_found"/>)"},
        {ph_event_fax_send{.data = packet("fax")},
         R"(<ph_fax_send><data type="text">fax</data></ph_fax_send>)"},
        {channel_event_unpause_ack{.ref = 0xc0000007},
         R"(<channel_unpause_ack ref="0xc0000007"/>)"},
        {sig_event_rel{.cause = cause_ie::of(cause_normal),
                       .user_user = octets("\x04hi", 3),
                       .facilities = {{event_to_packet(fty_event_monitor_group{.group = "g"})}}},
         R"(<sig_rel cause="16" pd="4" uui="hi"><fty><fty_monitor_group group="g"/></fty>)"
         "</sig_rel>"},
        {sig_event_user_info{octets("\x03", 1)}, R"(<sig_user_info pd="3"/>)"},
        {sig_event_info{.cdpn = party_number(byte_view("\x11\x81"
                                                       "49"))},
         R"(<sig_info cdpn="+49"/>)"},
        {sig_event_setup_ack{.signal = {63}}, R"(<sig_setup_ack sig="63"/>)"},
        {sig_event_channels{
             .media = {.channels = {channels{
                           .type = channels_type::sip,
                           .key = {.tag = 1, .suite = srtp_suite::aes128_32},
                           .audio = {.usr = "u",
                                     .candidates = {{.rtp_port = 5, .foundation = "f"}}},
                           .coders = {{.coder = coder::g711a, .port = 9}}}
                                        .encode()}}},
         R"(<sig_channels><channels src="SIP"><key tag="1" mode="aes128-32">)" +
             std::string(60, '0') +
             R"(</key><ch coder="G711A" port="9"/><audio-ice usr="u">)"
             R"(<candidate foundation="f" rtp-port="5"/></audio-ice></channels></sig_channels>)"},
        {sig_event_channels{
             .media = {.channels = {channels{.coders = {{.coder = coder::g723_63}}}.encode()}}},
         "<sig_channels><!-- leave out <channels>: no script can name G723-63 --></sig_channels>"},
        {sig_event_channels{.media = {.channels = {channels{
                                          .coders = {{.coder = coder::g711a, .multicast_port = 1}}}
                                                       .encode()}}},
         "<sig_channels><!-- leave out <channels>: no script can name a multicast port -->"
         "</sig_channels>"},
        {sig_event_facility{.facilities = {{event_to_packet(fty_event_forked{}),
                                            event_to_packet(fty_event_mwi_interrogate{})}}},
         "<sig_facility><!-- leave out <fty>: no script can name FTY_MWI_INTERROGATE -->"
         "</sig_facility>"},
        {sig_event_channels{
             .media = {.channels = {channels{.type = channels_type::sip, .flags = 0}.encode()}}},
         R"(<sig_channels><channels src="SIP" flags="0"/></sig_channels>)"},
        {ldap_event_tarv_add_replace{.mods = {{ldap_mod_op::add, "a", " b\r\n"},
                                              {ldap_mod_op::add, "c", std::string("\0", 1)}}},
         R"(<ldap_tarv_add_replace><mods><mod op="LDAP_MOD_ADD" name="a"><s/>b<crlf/></mod>)"
         R"(<mod op="LDAP_MOD_ADD" name="c" type="bin">00</mod></mods></ldap_tarv_add_replace>)"},
        // These values can't be written.
        {ras_event_tarvelonics_data{.data = packet(std::string("a\0", 2))},
         "<ras_tarvelonics_data/>"},
        {sig_event_info{.cdpn = party_number(0xa0, "1"), .display = octets(std::string(32, 'x'))},
         "<sig_info/>"},
        {sig_event_setup{.source_email = ucs2_text(std::u16string(129, 'x'))}, "<sig_setup/>"},
        {module_event_leak_check{}, ""}, // scripts have no name for this event
    };
    for (const auto& c : cases) {
        EXPECT_EQ(source_of(c.sent), c.element);
        if (!c.element.empty()) {
            EXPECT_EQ(difference(c.sent, c.element), "") << c.element;
        }
    }
}

// ---- Entries registered by static objects

template <class T>
static void expect_each_name_once() {
    std::set<std::string_view> names;
    for (const T* at = T::first(); at; at = at->next()) {
        EXPECT_TRUE(names.insert(at->name()).second) << at->name();
        EXPECT_EQ(T::find(at->name()), at);
    }
    EXPECT_FALSE(names.empty());
}

TEST(registry, holds_each_name_once) {
    expect_each_name_once<script_form_base>();
    expect_each_name_once<test_constant_int>();
}
