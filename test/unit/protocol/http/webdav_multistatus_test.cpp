// The WebDAV answer that describes the files in a folder.
#include "common/protocol/httpclient/webdav/webdav_xml.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

struct multistatus final : webdav_xml_callback {
    void put_entry(webdav_entry e) override {
        read += lib_string("%s %u %u %u %u|", e.href, e.collection, e.size, e.created, e.modified);
    }
    std::string read;
    webdav_xml reader{*this, false};
};

TEST(webdav_multistatus, is_read_when_split_at_any_byte) {
    no_script quiet;
    std::string text = "<?xml version='1.0'?>\n<D:multistatus xmlns:D='DAV:' xmlns:x='other'>",
                read;
    for (int i = 0; i < 30; ++i) {
        text += "\n<D:response xmlns:p='DAV:'><D:href>/a+b%20&amp;</D:href><D:propstat><D:prop>"
                "<p:resourcetype><collection/></p:resourcetype><p:getcontentlength>7"
                "</p:getcontentlength><x:getcontentlength>8</x:getcontentlength><D:creationdate>"
                "1994-11-06T10:19:37.5+01:30</D:creationdate></D:prop></D:propstat></D:response>"
                "<x:response><D:href>no</D:href></x:response>";
        read += "/a+b & 1 7 784111777 0|";
    }
    text += "</D:multistatus>";
    for (size_t piece = 1; piece < 400; piece += 1 + piece / 8) {
        for (size_t shift = 0; shift < 400; shift += 1 + 40 / piece) {
            multistatus answer;
            const std::string shifted = std::string(text).insert(text.find("<D:resp"), shift, ' ');
            for (size_t at = 0; at < shifted.size(); at += piece)
                ASSERT_TRUE(answer.reader.read(packet(shifted.substr(at, piece))));
            ASSERT_EQ(answer.read, read) << piece << " " << shift;
        }
    }
    EXPECT_FALSE(multistatus().reader.read(packet("<m><response>" + std::string(4000, 'x'))));
}

TEST(webdav_multistatus, has_dates_in_three_forms) { // RFC 2616, 3.3.1
    for (const char* date : {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT",
                             "Sun Nov  6 08:49:37 1994"})
        EXPECT_EQ(http_date_seconds(date), 784111777) << date;
    EXPECT_EQ(iso_date_seconds("1994-11-06T08:49:37Z"), 784111777);
    EXPECT_EQ(http_date_seconds("x"), 0);
}

} // namespace
} // namespace tarv_os
