#include "common/dect/users/admin/users_import.h"

#include "common/dect/handset_checks.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/handsets/anonymous_store.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/user_writer.h"
#include "common/lib/enum_words.h"

namespace tarv_os {

// ---- Uploads

module_event_upload_result users_import::on_upload(const module_event_upload& piece) {
    constexpr size_t longest = 0x20000;
    const auto kind = static_cast<file_kind>(piece.kind);
    if (kind != file_kind::users && kind != file_kind::handsets)
        return {.complete = true, .info = packet("<info name='Unknown' cause='unused type.'/>")};
    if (piece.first) {
        file_.emplace();
        kind_ = kind;
    }
    if (file_ && kind == kind_)
        *file_ += piece.data.str();
    if (file_ && file_->size() > longest)
        file_.reset();
    return {.complete = piece.last, .info = piece.last ? end_of_file(kind) : packet()};
}

packet users_import::end_of_file(file_kind kind) {
    // Workbooks and UTF-16 would be read as users with meaningless names.
    constexpr std::string_view unreadable[] = {"\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1", "PK\x03\x04",
                                               "\xff\xfe", "\xfe\xff"};
    constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
    if (kind != kind_)
        return packet("<info name='Import file' cause='Too many simultaneous uploads.'/>");
    if (!file_)
        return packet("<info name='Import file' cause='file too large.'/>");
    if (std::ranges::any_of(unreadable, [&](auto mark) { return file_->starts_with(mark); }))
        return packet("<info name='Import file' cause='xls file format not supported.'/>");
    read_file(str::after_prefix(*file_, byte_order_mark).value_or(*file_), kind);
    file_.reset();
    return packet("<info status='ok' name='Import file'/>");
}

static const char* cause_of(import_result result) {
    static constexpr enum_words<import_result> causes{
        "Import Ok.",
        "IPEI is too long.",
        "IPEI is too short.",
        "IPEI includes an illegal character.",
        "IPEI checksum is wrong.",
        "Long name is missed.",
        "Long name is too long.",
        "Long name includes an illegal character.",
        "Name is too long.",
        "Number is too long.",
        "Number is missed.",
        "Display name is too long.",
        "Auth. name is too long.",
        "Idle display is too long.",
        "Password is too long.",
        "Long name already exists.",
        "User number already exists.",
        "IPEI already exists.",
    };
    return causes[result];
}

void users_import::read_file(std::string_view lines, file_kind kind) {
    constexpr unsigned most_rows = 2000;
    errors_.clear();
    for (unsigned row = 1; !lines.empty(); ++row) {
        if (row > most_rows) {
            errors_.push_back({row, "Too many rows. Further rows skipped."});
            return;
        }
        const std::string_view line = str::take_line(lines);
        if (line.empty())
            continue;
        const import_result result =
            kind == file_kind::users ? read_user(line) : read_handset(line);
        if (result != import_result::ok)
            errors_.push_back({row, cause_of(result)});
    }
}

import_result users_import::read_user(std::string_view line) {
    auto user = std::make_unique<dectuser>();
    if (const auto result = read_import_line(database_, line, *user); result != import_result::ok)
        return result;
    const std::string name(user->address.cn);
    if (database_.users.is_taken(name))
        return import_result::long_name_exists;
    if (database_.users.find_number(user->address.number.digits()))
        return import_result::number_exists;
    if (users_.contains(name))
        return import_result::long_name_exists;
    if (database_.handsets.find(user->handset->ipei))
        return import_result::ipei_exists;
    users_.emplace(name, std::move(user));
    return import_result::ok;
}

import_result users_import::read_handset(std::string_view line) {
    constexpr size_t longest = 255;
    std::string ipei;
    const std::string_view given = str::take_until(line, "\t;").substr(0, longest);
    if (const dect_check result = dect_read_ipei_field(given, ipei); result != dect_check::ok)
        return static_cast<import_result>(result);
    if (database_.handsets.find(ipei) || handsets_.contains(ipei))
        return import_result::ipei_exists;
    handsets_.emplace(ipei, database_.handsets.make_anonymous(ipei));
    return import_result::ok;
}

// ---- Preview

packet users_import::preview(const users_page_request& request) const {
    users_page page("show", request.rights);
    packet all;
    for (const auto& [name, user] : users_)
        write_user_xml(database_, *user, nullptr, all);
    for (const auto& [ipei, handset] : handsets_)
        write_handset_xml(database_, *handset, all);
    page.add(std::move(all));
    if (!errors_.empty()) {
        const xml_body_node errors = page.top().add("file-errors");
        errors.number_attribute("count", static_cast<int64_t>(errors_.size()));
        for (const line_error& error : errors_)
            errors.add("error").number_attribute("row", error.row).attribute("cause", error.cause);
    }
    return page.finish();
}

static packet refusal(const users_page_request& request, const char* cause) {
    users_page page("import", request.rights);
    page.top().attribute("cause", cause).flag("retry", str::view(cause) == operation_pending);
    return page.finish();
}

static packet closed_page(const users_page_request& request) {
    users_page page("show", request.rights);
    page.top().attribute("close", "true");
    return page.finish();
}

packet users_import::clear_users(const users_page_request& request) {
    if (!request.may_edit())
        return refusal(request, insufficient_rights);
    errors_.clear();
    users_.clear();
    return closed_page(request);
}

packet users_import::clear_handsets(const users_page_request& request) {
    if (!request.may_edit())
        return refusal(request, insufficient_rights);
    errors_.clear();
    handsets_.clear();
    return closed_page(request);
}

// ---- Adding the users and handsets

void users_import::count(bool ok) {
    ++(ok ? added_ : failed_);
}

// Skips users whose name, number or handset has been taken in the meantime. While the directory
// isn't connected, the remaining users stay in the list.
bool users_import::commit_next_user() {
    while (!users_.empty() && database_.directory.connected()) {
        const auto next = users_.extract(users_.begin());
        const dectuser& user = *next.mapped();
        const dectendpoint& handset = *user.handset;
        if (database_.handsets.find(handset.ipei))
            continue;
        const auto if_any = [](std::string value) {
            return value.empty() ? std::nullopt : std::optional(std::move(value));
        };
        const submitted_user wanted{
            .cn = next.key(),
            .dn = if_any(std::string(user.address.dn)),
            .h323 = if_any(user.address.h323.utf8()),
            .e164 = number_in_directory(user.address.number),
            .auth = if_any(std::string(user.auth)),
            .password = if_any(user.password),
            .handsets = {{gw_value::of(handset, database_.system_name.value(), user)
                              .write(gw_value::in_import)}},
        };
        const auto ended = [this](bool ok) {
            count(ok);
            if (!commit_next_user())
                pending_.send(database_.self, true);
        };
        if (!database_.writer.save(wanted, nullptr, user_writer::number_check::on, ended))
            return true;
    }
    return false;
}

packet users_import::commit_users(const users_page_request& request) {
    if (!request.may_edit())
        return refusal(request, insufficient_rights);
    if (pending_.is_pending() || database_.directory.has_more())
        return refusal(request, operation_pending);
    if (!database_.directory.connected())
        return refusal(request, "LDAP error");
    errors_.clear();
    added_ = failed_ = 0;
    if (!commit_next_user())
        return refusal(request, "No users to import.");
    pending_.defer(&request.requester, [this](bool) {
        return packet(lib_string("<import status=\"ok\" counter=\"%u\" error-counter=\"%u\"/>",
                                 added_, failed_));
    });
    return {};
}

// The reason why handsets couldn't be added: either the store is full, or the handsets existed
// already.
static const char* reason_of_failure() {
    return anonymous_store_is_full() ? "Vars full" : "Duplicate IPEI";
}

packet users_import::commit_handsets(const users_page_request& request) {
    if (!request.is_full_admin())
        return refusal(request, insufficient_rights);
    if (pending_.is_pending())
        return refusal(request, operation_pending);
    errors_.clear();
    added_ = failed_ = 0;
    if (handsets_.empty())
        return refusal(request, "No handsets to import.");
    while (!handsets_.empty()) {
        const auto last = handsets_.extract(std::prev(handsets_.end()));
        count(database_.handsets.add_anonymous(last.key()));
    }
    users_page page("import", request.rights);
    if (failed_)
        page.top()
            .attribute("error", reason_of_failure())
            .number_attribute("error-counter", failed_);
    page.top().attribute("status", "ok").number_attribute("counter", added_);
    return page.finish();
}

} // namespace tarv_os
