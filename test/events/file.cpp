#include "common/os/file_events.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "test/script_form.h"

#include <cstring>

namespace tarv_os {

// Unlike in other events, a missing attribute is compared, too: it means an empty name, no flags,
// or success.

static void name(script_fields& f, const char* attribute, text& field) {
    f.write(attribute, field);
    const text sent = std::exchange(field, f.element().attribute(attribute));
    f.compare(attribute, str::equal_nocase(sent, field));
}

static void flags(script_fields& f, uint32_t& field) {
    static constexpr struct {
        char letter;
        uint32_t flag;
    } known[] = {
        {'R', file_flag::read},   {'W', file_flag::write},    {'C', file_flag::create},
        {'A', file_flag::append}, {'T', file_flag::truncate}, {'O', file_flag::overwrite},
    };
    std::string sent_letters;
    for (const auto& [letter, flag] : known)
        if (field & flag)
            sent_letters += letter;
    f.write("flags", sent_letters);
    const char* letters = f.element().attribute("flags");
    const uint32_t sent = std::exchange(field, 0);
    for (const auto& [letter, flag] : known)
        if (letters && std::strchr(letters, letter))
            field |= flag;
    f.compare("flags", sent == field);
}

static void result(script_fields& f, file_result& field) {
    static constexpr enum_words<file_result> words{
        "success",          "busy",          "not_found",     "not_mounted",
        "not_allowed",      "auth_required", "out_of_space",  "already_exist",
        "invalid_argument", "is_directory",  "not_supported", "error"};
    if (field != file_result::success)
        f.write("result", text(words[field]));
    const char* word = f.element().attribute("result");
    const auto named = words.value_of_nocase(word ? word : "success");
    if (!named)
        remark(lib_string("no result of files: %s", word));
    const auto sent = std::exchange(field, named.value_or(file_result::error));
    f.compare("result", sent == field);
}

// Reads the data as hexadecimal digits. Leaves the data unchanged if the element has no digits.
static void hex(script_fields& f, packet& data) {
    f.write("hex", test_hex_source(data));
    const char* digits = f.element().attribute("hex");
    if (!digits || !*digits)
        return;
    const packet sent = std::exchange(data, packet(test_read_hex(digits)));
    f.compare("hex", sent && sent.equal(data));
}

static const plain_forms<file_event_close, file_event_read, file_event_write_result,
                         file_event_seek, file_event_fstat, file_event_readdir, file_event_closedir>
    file_forms;

static const plain_forms<file_event_open_result, file_event_seek_result, file_event_fstat_result,
                         file_event_opendir_result, file_event_stat_result,
                         file_event_delete_result, file_event_rename_result, file_event_copy_result,
                         file_event_mkdir_result, file_event_rmdir_result>
    result_forms([](auto& e, script_fields& f) { result(f, e.result); });

static const plain_forms<file_event_opendir, file_event_readdir_result, file_event_stat,
                         file_event_delete, file_event_mkdir, file_event_rmdir>
    name_forms([](auto& e, script_fields& f) { name(f, "name", e.name); });

static const plain_forms<file_event_rename, file_event_copy> two_name_forms([](auto& e,
                                                                               script_fields& f) {
    name(f, "old_name", e.from);
    name(f, "new_name", e.to);
});

static const script_form file_open([](file_event_open& e, script_fields& f) {
    flags(f, e.flags);
    name(f, "name", e.name);
});

static const script_form file_read_result([](file_event_read_result& e, script_fields& f) {
    f("eof", e.eof, as::always_compared | as::unless_false);
    hex(f, e.data);
});

static const script_form file_write([](file_event_write& e, script_fields& f) {
    f.element().attribute("bytes"); // ignored, because the data has its own length
    hex(f, e.data);
});

} // namespace tarv_os
