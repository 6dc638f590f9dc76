#include "common/protocol/http/webdav/dav_listing.h"

#include "common/lib/date.h"
#include "common/lib/str.h"

namespace tarv_os {

std::string dav_listing::head() const {
    const std::string title = str::xml_escape(folder.resource);
    std::string page =
        lib_string("<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 3.2 Final//EN\">\n<html>\n<head>\n"
                   "<title>Index of %s</title>\n"
                   "<meta http-equiv=\"content-type\" content=\"text/html; charset=utf-8\">\n"
                   "<link type=\"text/css\" href=\"/work.css\" rel=\"stylesheet\">\n"
                   "<style type=\"text/css\">td {font-family:monospace;}</style>\n"
                   "<style type=\"text/css\">.gallery-item {max-height:200;border:0}</style>\n"
                   "</head>\n<body>\n<h1>Index of %s</h1>\n<hr>\n<table>\n",
                   title, title);
    std::string parent = folder.href();
    if (parent.ends_with('/'))
        parent.pop_back();
    parent.erase(parent.rfind('/') + 1);
    if (parent.size() > 1)
        page += lib_string(
            "<tr><td colspan=\"7\"><a href=\"%s\">[To Parent Directory]</a></td></tr>\n", parent);
    return page;
}

static std::string listing_date(const std::tm& t) {
    constexpr const char* days[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                    "Thursday", "Friday", "Saturday"};
    constexpr const char* months[] = {"January",   "February", "March",    "April",
                                      "May",       "June",     "July",     "August",
                                      "September", "October",  "November", "December"};
    return lib_string("%s, %s %02u, %u", days[t.tm_wday], months[t.tm_mon], t.tm_mday,
                      t.tm_year + 1900);
}

static std::string listing_time(const std::tm& t) {
    return lib_string("%2u:%02u %s", (t.tm_hour + 11) % 12 + 1, t.tm_min,
                      t.tm_hour < 12 ? "AM" : "PM");
}

std::string dav_listing::row(const dav_entry& entry) const {
    const std::string link =
        dav_path{lib_string("%s/%s%s", folder.resource, entry.name, entry.directory ? "/" : "")}
            .href();
    if (gallery && !entry.directory) {
        if (!str::after_prefix(dav_content_type(entry.name), "image/"))
            return {};
        return lib_string("<td><a href='%s'><img class='gallery-item' src='%s'></a></td>\n", link,
                          link);
    }
    const std::tm local = lib_gmtime(entry.modified + kernel::get_local_offset());
    return lib_string("<tr><td align=\"right\">%s</td><td width=\"10\"></td>"
                      "<td align=\"right\">%s</td><td width=\"10\"></td>"
                      "<td align=\"right\">%s</td><td width=\"10\"></td>"
                      "<td><a href=\"%s\">%s</a></td></tr>\n",
                      listing_date(local), listing_time(local),
                      entry.directory ? "&lt;dir&gt;" : std::to_string(entry.size), link,
                      str::xml_escape(entry.name));
}

} // namespace tarv_os
