#include "common/pbx/admin/phonebook.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

// Visits each user that isn't hidden, with the digits to dial from the node.
template <class Visit>
static void each_listed_user(pbx_api& pbx, const pbx_location* node, Visit visit) {
    const number_plan& numbers = pbx.numbers();
    for (const pbx_user& user : pbx.users().all())
        if (!user.record().hide && !user.is_reserved())
            visit(user, numbers.as_dialled(user, node ? *node : numbers.local()).digits());
}

static void write_gsm_settings(xml_body_node document, pbx_api& pbx, const pbx_location* node) {
    constexpr size_t extension_digits = 6, longest_name = 128;
    const std::tm today = kernel::get_utc_date();
    const xml_body_node file = document.add("FileInfo");
    file.add("FileVersion", "1.0");
    file.add("FileDate",
             lib_string("%04i-%02i-%02i", today.tm_year + 1900, today.tm_mon + 1, today.tm_mday));
    document.add("ProgramInfo").add("ProgramVersion", "1.0");

    const xml_body_node extensions = document.add("Settings").add("Pbx_000000");
    each_listed_user(pbx, node, [&](const pbx_user& user, std::string_view digits) {
        if (digits.empty() || digits.size() > extension_digits ||
            !std::ranges::all_of(digits, str::is_digit))
            return;
        const xml_body_node entry = extensions.add(
            std::string("Ext_").append(extension_digits - digits.size(), '0').append(digits));
        entry.add("FirstName");
        entry.add("LastName", str::copy_utf8(user.cn(), longest_name));
        entry.add("ShortName", user.identity().h323());
    });
}

static void write_plain_book(xml_body_node book, pbx_api& pbx, const pbx_location* node) {
    if (node)
        book.attribute("node", node->name());
    each_listed_user(pbx, node, [&](const pbx_user& user, std::string_view digits) {
        book.add("user").attribute("cn", user.cn()).text_if_any("num", digits);
    });
}

packet xml_phonebook(pbx_api& pbx, arguments options) {
    const std::string_view name = str::view(str::args_value(options, "/node"));
    const pbx_location* node = pbx.numbers().locations().find(name);
    if (!node) // a browser has URL-encoded the name
        node = pbx.numbers().locations().find(str::url_decode(name));
    packet out("<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>");
    if (text(str::args_value(options, "/type")) == "gsm")
        append_xml(out, "Document", [&](xml_body_node top) { write_gsm_settings(top, pbx, node); });
    else
        append_xml(out, "phonebook", [&](xml_body_node top) { write_plain_book(top, pbx, node); });
    return out;
}

} // namespace tarv_os
