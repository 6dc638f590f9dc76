#include "common/pbx/client/clean_xml.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(pbx_client_xml, from_outside_is_rewritten) {
    const std::pair<const char*, const char*> cases[] = {
        {"<a b='&lt;\"' c=\"'\"><d>1 &amp;amp; 2</d>&lt;/a></a>",
         "<a b=\"&lt;&quot;\" c=\"&apos;\"><d>1 &amp;amp; 2</d>&lt;/a&gt;</a>"},
        {"<?xml version='1.0'?><!-- x --><a/>", "<a/>"},
        {"<a b='&amp;lt;'/>", "<a b=\"&amp;lt;\"/>"},
        {"<a/><b/>", "<a/>"},
        {"<größe maß='1'/>", "<größe maß=\"1\"/>"},
        {"<a></b>", ""},
        {"</a><b/>", ""},
        {"<a<b/>", ""},
        {"<a\"b/>", ""},
        {"<a b<c='1'/>", ""},
        {"<a b=1/>", ""},
        {"<a b='<'/>", "<a b=\"&lt;\"/>"},
        {"<a b='&x;&#10;'>&x;&#60;</a>", "<a b=\"&amp;&#xA;\">&amp;&lt;</a>"},
        {"<a>1\n</a>", "<a>1&#xA;</a>"},
        {"text", ""},
        {"", ""},
    };
    for (const auto& [text, written] : cases)
        EXPECT_EQ(clean_xml(text), written) << text;

    std::string deep;
    for (int i = 0; i < 100'000; ++i)
        deep += "<a>";
    EXPECT_EQ(clean_xml(deep), "");
}

} // namespace tarv_os
