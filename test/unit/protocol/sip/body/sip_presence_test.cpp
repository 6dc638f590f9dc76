#include "common/protocol/sip/body/sip_presence.h"
#include "test/unit/debug_recorder.h"
#include "test/unit/expect_has.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

using lines = std::vector<std::string>;

const std::string utf8_line = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n";
const std::string pidf_start = utf8_line + R"(<presence xmlns="urn:ietf:params:xml:ns:pidf" )";
const std::string person_start = pidf_start +
                                 R"(xmlns:dm="urn:ietf:params:xml:ns:pidf:data-model" )"
                                 R"(xmlns:rpid="urn:ietf:params:xml:ns:pidf:rpid" )";

// A document whose namespace prefixes differ from ours.
std::string peer_document(const std::string& inside) {
    return "<presence xmlns='urn:ietf:params:xml:ns:pidf' entity='sips:al@h' "
           "xmlns:d='urn:ietf:params:xml:ns:pidf:data-model' "
           "xmlns:r='urn:ietf:params:xml:ns:pidf:status:rpid' "
           "xmlns:s='urn:ietf:params:xml:ns:pidf:status:rpid-status' "
           "xmlns:c='urn:ietf:params:xml:ns:pidf:cipid'>" +
           inside + "</presence>";
}

template <class... Facilities>
std::vector<event> chain_of(Facilities... facilities) {
    std::vector<event> chain;
    (chain.emplace_back(std::move(facilities)), ...);
    return chain;
}

TEST(sip_presence, reads_tuples_and_persons) {
    debug_recorder debug;
    sip_presence read(true);
    ASSERT_TRUE(read.decode(peer_document(
        "<c:display-name>Al</c:display-name>"
        "<tuple><status><basic>closed</basic><s:activities><s:activity>lunch</s:activity>"
        "</s:activities></status><contact>tel:1</contact></tuple>"
        "<tuple><status><basic>ajar</basic><dnd>true</dnd></status></tuple><dm:person/>"
        "<d:person><r:activities><r:away/></r:activities><d:note>R&amp;D</d:note>"
        "<c:display-name>Bo</c:display-name><r:user-input>idle</r:user-input></d:person>")));
    ASSERT_EQ(read.tuples.size(), 2u);
    EXPECT_EQ(read.tuples[0].status, presence::closed);
    EXPECT_EQ(read.tuples[0].activity, presence::lunch);
    EXPECT_EQ(read.tuples[1].status, presence::unset);
    EXPECT_EQ(read.tuples[1].activity, presence::dnd);
    ASSERT_EQ(read.persons.size(), 1u);
    EXPECT_TRUE(read.persons[0].note == "R&D" && read.persons[0].user_input == "idle");
    EXPECT_EQ(read.display_name.view(), "Al");
    EXPECT_EQ(debug.blocks,
              lines{"sip_presence::decode() entity=al@h contact=tel:1 activity=2 dnd=0"});

    EXPECT_FALSE(read.decode("<absence><tuple/></absence>"));
    EXPECT_TRUE(read.tuples.empty() && !read.entity);
    ASSERT_TRUE(read.decode("<p:presence xmlns:p='urn:ietf:params:xml:ns:pidf'><p:tuple/>"
                            "</p:presence>"));
    EXPECT_EQ(read.tuples.size(), 1u);
}

TEST(sip_presence, activities_of_a_person) {
    const struct {
        std::string activities;
        presence::activity activity;
        bool dnd;
        const char* note;
    } cases[] = {
        {"<r:other>do not disturb</r:other>", presence::dnd, true, "outer"},
        {"<r:busy/><r:other>do not disturb</r:other>", presence::busy, true, "outer"},
        {"<r:other>Do not disturb</r:other>", presence::other, false, "outer"},
        {"<r:fishing/>", presence::none, false, "outer"},
        {"<x:meal/><r:note>one</r:note><r:note>two</r:note>", presence::meal, false, "one"},
    };
    for (const auto& c : cases) {
        sip_presence read(false);
        read.decode(peer_document("<d:person><d:note>outer</d:note><r:activities>" + c.activities +
                                  "</r:activities></d:person>"));
        EXPECT_EQ(read.first_person().activity, c.activity) << c.activities;
        EXPECT_EQ(read.first_person().dnd, c.dnd) << c.activities;
        EXPECT_EQ(read.first_person().note.view(), c.note) << c.activities;
    }
}

TEST(sip_presence, entries_beyond_five_are_ignored) {
    std::string many;
    for (int i = 0; i < 100; ++i)
        many += lib_string("<tuple><contact>%i</contact></tuple><d:person/>", i);
    sip_presence read(false);
    ASSERT_TRUE(read.decode(peer_document(many)));
    EXPECT_EQ(read.tuples.back().contact.view(), "4");
    EXPECT_EQ(read.persons.size(), 5u);
}

TEST(sip_presence, simple_documents) {
    const std::string open = R"(<tuple id="1"><status><basic>open</basic></status></tuple>)";
    const std::string dnd = "<rpid:other>do not disturb</rpid:other></rpid:activities></dm:person>";
    const std::pair<presence_document, std::string> cases[] = {
        {{.contact = "<sip:a@h>", .status = presence::unset},
         R"(<tuple id="1"><contact>sip:a@h</contact><status/></tuple>)"},
        {{.contact = "", .note = "a<b"}, open + "<dm:person><dm:note>a&lt;b</dm:note></dm:person>"},
        {{.activity = presence::dnd, .dnd = true}, open + "<dm:person><rpid:activities>" + dnd},
        {{.activity = presence::busy, .dnd = true},
         open + "<dm:person><rpid:activities><rpid:busy/>" + dnd},
        {{.activity = 99}, open + "<dm:person><rpid:activities/></dm:person>"},
    };
    for (auto [document, inside] : cases) {
        document.entity = "<sip:e@h>";
        EXPECT_EQ(sip_presence_encode_simple(document),
                  person_start + R"(entity="sip:e@h">)" + inside + "</presence>");
    }
}

TEST(sip_presence, full_and_short_documents) {
    const auto chain = chain_of(
        fty_event_presence_notify{.status = presence::closed, .contact = "im:"},
        fty_event_im_setup{}, fty_event_presence_notify{.activity = presence::dnd, .note = "n"});
    EXPECT_EQ(sip_presence_encode_full("sip:e@h", chain, "Al"),
              person_start +
                  R"(xmlns:cipid="urn:ietf:params:xml:ns:pidf:cipid" )"
                  R"(xmlns:ep="urn:ietf:params:xml:ns:pidf:status:rpid-status" )"
                  R"(xmlns:gp="urn:ietf:params:xml:ns:pidf:geopriv10" )"
                  R"(xmlns:gml="urn:opengis:specification:gml:schema-xsd:feature:v3.0" )"
                  R"(xmlns:cl="urn:ietf:params:xml:ns:pidf:geopriv10:civicLoc" entity="sip:e@h">)"
                  R"(<tuple id="1"><contact>im:</contact><status><basic>closed</basic></status>)"
                  R"(</tuple><dm:person><cipid:display-name>Al</cipid:display-name></dm:person>)"
                  R"(<tuple id="1"><status><basic>open</basic><ep:activities><ep:activity>dnd)"
                  R"(</ep:activity></ep:activities></status></tuple><dm:person><rpid:activities>)"
                  R"(<rpid:other>do not disturb</rpid:other></rpid:activities><dm:note>n</dm:note>)"
                  R"(<cipid:display-name>Al</cipid:display-name></dm:person></presence>)");

    const std::string start = pidf_start +
                              R"(xmlns:ep="urn:ietf:params:xml:ns:pidf:status:rpid-status" )"
                              R"(xmlns:ci="urn:ietf:params:xml:ns:pidf:cipid" entity="sip:e@h")";
    EXPECT_EQ(sip_presence_encode_status("sip:e@h", chain, "Al"),
              start + R"(><tuple id="0"><status><basic>open</basic><ep:activities><ep:activity>)"
                      R"(busy</ep:activity></ep:activities><dnd>true</dnd></status></tuple>)"
                      R"(<ci:display-name>Al</ci:display-name></presence>)");
    EXPECT_EQ(sip_presence_encode_status("sip:e@h", std::span(chain).first(1), "Al"), start + "/>");
}

TEST(sip_presence, a_list_reports_that_a_user_has_gone_offline) {
    packet body;
    EXPECT_TRUE(sip_presence_encode_list(
        body, chain_of(fty_event_presence_notify{.status = presence::closed, .contact = "tel:"}),
        "B0"));
    EXPECT_HAS(body.str(), "<basic>closed</basic>");
    EXPECT_TRUE(body.str().ends_with("</presence>\r\n--B0--"));
}

TEST(sip_presence, a_list_grows_until_complete_and_can_be_read_back) {
    const fty_event_presence_notify al{.party = sig_party::from_text("al@h"), .more = true};
    const fty_event_presence_notify bo{.status = presence::closed,
                                       .activity = presence::tv,
                                       .note = "ä",
                                       .contact = "tel:2",
                                       .party = sig_party::from_text("bö@h"),
                                       .dnd = true};
    packet body;
    EXPECT_FALSE(sip_presence_encode_list(
        body, chain_of(al, fty_event_presence_notify{.status = presence::closed}), "B0"));
    EXPECT_EQ(body.str(),
              "--B0\r\nContent-Type: application/rlmi+xml;charset=\"UTF-8\"\r\n\r\n" + utf8_line +
                  R"(<list xmlns="urn:ietf:params:xml:ns:rlmi" uri="" fullState="false"/>)"
                  "\r\n--B0\r\nContent-Type: application/pidf+xml;charset=\"UTF-8\"\r\n\r\n" +
                  person_start +
                  R"(entity="al@h"><tuple id="1"><status><basic>open</basic></status></tuple>)"
                  "</presence>\r\n");
    EXPECT_TRUE(sip_presence_encode_list(body, chain_of(bo), "B0"));
    EXPECT_TRUE(body.str().ends_with("</presence>\r\n--B0--"));

    debug_recorder debug;
    const auto events = sip_presence(false).decode_list(body, "B0");
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].party, al.party);
    EXPECT_EQ(events[1].party, bo.party);
    EXPECT_TRUE(events[1].status == bo.status && events[1].activity == bo.activity &&
                events[1].note == bo.note && events[1].contact == bo.contact && events[1].dnd);

    for (int length = 0; length < body.length(); ++length) {
        sip_presence(false).decode_list(body.copy_head(length), "B0");
        ASSERT_EQ(debug.blocks.back(), "sip_presence::decode_list() Missing boundary!") << length;
        debug.blocks = {""};
    }
}

TEST(sip_presence, lists_with_unusual_parts) {
    const std::string good = "--B0\r\n\r\n<presence><tuple/></presence>\r\n";
    const std::string traced =
        "sip_presence::decode() entity=(NULL) contact=(NULL) activity=0 dnd=0";
    const struct {
        std::string part;
        const char* boundary;
        size_t events;
        lines said;
    } cases[] = {
        {"\r\n\r\n<list version='1' fullState='true'><resource uri='u'><name>N</name>"
         "<instance cid='c'/></resource></list>",
         "B0",
         2,
         {traced, "sip_presence::decode() rlmi_version=1 rlmi_fullstate=1",
          "sip_presence::decode() rlmi_resource: N, u, c", traced}},
        {"\r\n<presence><tuple/></presence>", "B0", 2, {traced, traced}},
        {"\r\n\r\n" + std::string(5000, 'x'),
         "B0",
         2,
         {traced, "sip_presence::decode_list() Skip this chunk (too large)!", traced}},
        {"\r\n\r\n<presence><tuple/>" + std::string(3000, ' ') + "</presence>",
         "B0",
         3,
         {traced, traced, traced}},
        {"", "", 0, {"sip_presence::decode_list() Missing boundary!"}},
    };
    for (const auto& c : cases) {
        debug_recorder debug;
        const packet body(good + "--B0" + c.part + good + "--B0--");
        EXPECT_EQ(sip_presence(true).decode_list(body, c.boundary).size(), c.events);
        EXPECT_EQ(debug.blocks, c.said);
    }
}

} // namespace
} // namespace tarv_os
