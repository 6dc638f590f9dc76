#include "common/lib/url.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(url, parts) {
    const struct {
        const char *text, *parts; // the existing parts, separated by '|'
    } cases[] = {
        {"http://me:pw@example.com:8080/a/b/c.xml?x=/1:2#top",
         "http|//|me|pw||example.com|8080|/a/b/|c.xml|top|x=/1:2||"},
        {"https://10.0.0.1/", "https|//|||10.0.0.1|||/|||||"},
        {"http://[2001:db8::1]/x", "http|//||||[2001:db8::1]||/|x||||"},
        {"http://[2001:db8::1]:80", "http|//||||[2001:db8::1]|80||||||"},
        {"sip:me@example.com:5060;transport=tcp?subject=x",
         "sip||me|||example.com|5060||||subject=x|transport=tcp|"},
        {"file:///etc/x", "file|//||||||/etc/|x||||"},
        {"/a/b#f?q", "|||||||/a/|b|f|q||"},
        {"a/b:c", "|||||||a/|b:c||||"},
        {"x.html?a#b?c", "||||||||x.html|b?c|a||"},
        {"./a", "|||||||./|a||||"},
    };
    for (const auto& c : cases) {
        url u;
        EXPECT_TRUE(u.parse(c.text));
        std::string parts;
        for (auto part : {u.scheme, u.slashes, u.user, u.password, u.host_number, u.host_name,
                          u.port, u.directory, u.segment, u.fragment, u.query, u.parameters})
            parts.append(part).append("|");
        EXPECT_EQ(parts, c.parts) << c.text;
    }
    url u;
    EXPECT_FALSE(u.parse(""));
    EXPECT_FALSE(u.parse("http:"));
}

TEST(url, is_composed_of_selected_parts) {
    url u;
    u.parse("http://me:pw@example.com:8080/a/b.xml?x=1#top");
    EXPECT_EQ(u.compose(url::with_scheme | url::with_slashes | url::with_host | url::with_port),
              "http://example.com:8080");
    EXPECT_EQ(u.compose(url::with_directory | url::with_segment | url::with_query), "/a/b.xml?x=1");
    EXPECT_EQ(u.compose(0x7ff), "http://me:pw@example.com:8080/a/b.xml#top?x=1");
    u.parse("/a/b");
    EXPECT_EQ(u.compose(0x7ff), "/a/b");
}
