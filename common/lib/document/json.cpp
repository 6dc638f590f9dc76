#include "common/lib/document/json.h"

#include "common/lib/document/valid_text.h"
#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "common/os/debug.h"

#include <cstring>

namespace tarv_os {

// ---- Building

json_io::index json_io::add(const char* operation, index parent, const char* name, item_type type,
                            form written, document_text value) {
    const bool top = parent >= items_.size();
    if (!name && !top && items_[parent].type != item_type::array)
        assertion_failed(lib_string("%s - item must have a name", operation).c_str());
    if (!top && items_[parent].type == item_type::value)
        return 0;
    const valid_text text(value.view(), control_characters::allowed);
    const index added =
        items_.add(parent, {.type = type,
                            .written = written,
                            .length = static_cast<uint32_t>(text.view().size()),
                            .name = name,
                            .value = value.is_none() ? nullptr : texts_.keep(text.view())});
    return added == none ? 0 : added;
}

json_io::index json_io::add_object(index parent, const char* name) {
    return add("json_io::add_object", parent, name, item_type::object);
}

json_io::index json_io::add_array(index parent, const char* name) {
    return add("json_io::add_array", parent, name, item_type::array);
}

void json_io::add_string(index parent, const char* name, document_text value) {
    if (!value.is_none())
        add("json_io::add_string", parent, name, item_type::value, form::quoted, value);
}

void json_io::add_bool(index parent, const char* name, bool value) {
    add("json_io::add_bool", parent, name, item_type::value, form::bare, value ? "true" : "false");
}

void json_io::add_int(index parent, const char* name, int64_t value) {
    add("json_io::add_int", parent, name, item_type::value, form::bare, std::to_string(value));
}

void json_io::add_unsigned(index parent, const char* name, uint64_t value) {
    add("json_io::add_unsigned", parent, name, item_type::value, form::bare, std::to_string(value));
}

void json_io::add_ip(index parent, const char* name, const ip_addr& address) {
    add("json_io::add_ip", parent, name, item_type::value, form::quoted, lib_string("%a", address));
}

void json_io::add_hexstring(index parent, const char* name, std::span<const uint8_t> bytes) {
    add("json_io::add_hexstring", parent, name, item_type::value, form::quoted,
        lib_string("%H", bytes));
}

// ---- Navigation

json_io::index json_io::first_child(index parent) const {
    return items_.first_child(parent);
}

json_io::index json_io::first_child(item_type type, index parent) const {
    return items_.first_child(parent, type);
}

json_io::index json_io::next_child(index parent, index after) const {
    return items_.next_child(parent, after);
}

json_io::index json_io::next_child(item_type type, index parent, index after) const {
    return items_.next_child(parent, after, type);
}

// Finds the first child of that type and name. If `name` is null, finds one without a name.
json_io::index json_io::find(index parent, item_type type, form written, const char* name) const {
    index i = first_child(type, parent);
    for (; i != none; i = next_child(type, parent, i)) {
        const item& child = items_[i];
        const bool same_name = name && child.name
                                   ? *name == *child.name && !strcmp(name, child.name)
                                   : name == child.name;
        if (same_name && child.written == written)
            break;
    }
    return i;
}

json_io::index json_io::get_object(index parent, const char* name) const {
    return find(parent, item_type::object, form::bare, name);
}

json_io::index json_io::get_array(index parent, const char* name) const {
    return find(parent, item_type::array, form::bare, name);
}

json_io::index json_io::next(item_type type, index parent, index& iterator) const {
    if (iterator == none)
        return none;
    const bool started = parent != none && iterator > parent;
    const index found = started ? next_child(type, parent, iterator) : first_child(type, parent);
    iterator = parent == none ? none : found; // the top level has one item
    return found;
}

json_io::index json_io::next_object(index parent, index& iterator) const {
    return next(item_type::object, parent, iterator);
}

json_io::index json_io::next_array(index parent, index& iterator) const {
    return next(item_type::array, parent, iterator);
}

// ---- Values

const char* json_io::get_value(index parent, form written, const char* name) const {
    const index found = find(parent, item_type::value, written, name);
    return found == none ? nullptr : items_[found].value;
}

int32_t json_io::get_int(index parent, const char* name, bool* present) const {
    return str::to_int(found(get_value(parent, form::bare, name), present));
}

uint32_t json_io::get_unsigned(index parent, const char* name, bool* present) const {
    return str::to_unsigned(found(get_value(parent, form::bare, name), present));
}

bool json_io::get_bool(index parent, const char* name, bool* present) const {
    const std::string_view value = str::view(get_value(parent, form::bare, name));
    if (present)
        *present = value == "true" || value == "false";
    return value == "true";
}

ip_addr json_io::get_ip(index parent, const char* name, bool* present) const {
    return str::to_ip(found(get_string(parent, name), present)).address;
}

// ---- Debug output

void json_io::dump() const {
    static constexpr enum_words<item_type> names{"OBJECT", "ARRAY", "VALUE"};
    for (index i = 0; i < std::min<index>(items_.size(), 256); ++i) {
        const item& it = items_[i];
        const unsigned base = it.parent == none ? 4095 : it.parent;
        const unsigned count = it.type == item_type::value ? it.length : items_.end(i) - i - 1;
        debug::printf("(%u): base=%u count=%u flags=%u %s=%s/%s", i, base, count,
                      it.written == form::quoted, names[it.type], it.name, it.value);
    }
}

} // namespace tarv_os
