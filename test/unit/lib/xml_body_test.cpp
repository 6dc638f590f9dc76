#include "common/lib/document/xml_body.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

TEST(xml_body, texts_are_decoded) {
    const std::pair<const char*, const char*> cases[] = {
        {"<a/>", nullptr},
        {"<a></a>", ""},
        {"<a>\r\n R&amp;D &lt;&#228;&#x20ac;></a> anything", "R&D <ä€>"},
        {"<a>&amp;lt;</a>", "&lt;"},
        {"<a>x<!-- y -->z<![CDATA[<&amp;>]]></a>", "xz<&amp;>"},
        {"<a>x&#0;y</a>", "x"},
        {"<a>x & y</a>", "x & y"},
        {"<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?><a>\xe4&#228;</a>", "ää"},
    };
    for (const auto& [body, content] : cases) {
        const xml_body_reader document(body);
        EXPECT_TRUE(document) << body;
        EXPECT_TRUE(document.root().content_as_utf8() == content) << body;
    }
}

TEST(xml_body, a_document_cut_anywhere_has_no_root) {
    const std::string body = "<?xml version=\"1.0\"?>\r\n<a xmlns:p='n'><!-- c --><p:b c=\"&lt;\"/>"
                             "<d><![CDATA[e]]></d></a>";
    for (size_t length = 0; length <= body.size(); ++length) {
        const xml_body_reader document(packet(body), length);
        const xml_body_element root = document.root("a");
        const bool whole = length == body.size();
        EXPECT_EQ(bool(document), whole) << length;
        EXPECT_EQ(root.child("b", root.prefixes_of({"n"})).attribute("c") == "<", whole) << length;
        EXPECT_EQ(root.children().size(), whole ? 2u : 0u) << length;
    }
}

TEST(xml_body, too_many_nodes_are_an_error_whatever_the_last_node_is) {
    for (const char* piece : {"<a/>", "<a>", "<a b='c'/>", "<![CDATA[]]>"})
        for (const char* shift : {"<r>", "<r><![CDATA[]]>", "<r s=''>", "<r s=''><![CDATA[]]>"}) {
            std::string body = shift;
            for (int i = 0; i < xml_io::max_nodes; ++i)
                body += piece;
            EXPECT_FALSE(xml_body_reader(body + "</r>")) << shift << piece;
        }
}

TEST(xml_body, texts_cannot_become_markup_and_the_limit_is_kept) {
    const std::string expected = "<a b=\"&quot;/&gt;\"><c>&lt;/c&gt;&#xD;&#xA;&amp;</c></a>";
    xml_body_writer body(xml_declaration::none, "a");
    body.root().attribute("b", "\"/>").add("c", "</c>\r\n&");
    EXPECT_EQ(body.str(expected.size()), expected);
    EXPECT_EQ(body.str(expected.size() - 1), "");
}

} // namespace
} // namespace tarv_os
