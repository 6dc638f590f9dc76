#include "common/protocol/sip/body/sip_dialog_ids.h"

#include "common/os/kernel.h"

#include <algorithm>
#include <deque>

namespace tarv_os {

namespace {

struct known_dialog {
    context_t subscription = 0;
    call_identifier id{};
    std::string call_id, local_tag, remote_tag;

    bool matches(const sip_dialog_name& name) const {
        const auto fits = [](std::string_view given, const std::string& known) {
            return given.empty() || known.empty() || given == known;
        };
        return fits(name.call_id, call_id) && fits(name.local_tag, local_tag) &&
               fits(name.remote_tag, remote_tag);
    }
    void complete(const sip_dialog_name& name) {
        if (call_id.empty())
            call_id = name.call_id;
        if (local_tag.empty())
            local_tag = name.local_tag;
        if (remote_tag.empty())
            remote_tag = name.remote_tag;
    }
};

// The oldest come first.
std::deque<known_dialog>& known_dialogs() {
    static std::deque<known_dialog> dialogs;
    return dialogs;
}

template <class Condition>
known_dialog* find_dialog(Condition condition) {
    const auto found = std::ranges::find_if(known_dialogs(), condition);
    return found == known_dialogs().end() ? nullptr : &*found;
}

// Long texts are cut, because each entry has 512 bytes for its id and three zero-terminated texts.
void shorten(sip_dialog_name& name) {
    size_t room = 512 - sizeof(call_identifier) - 3;
    for (std::string_view* part : {&name.call_id, &name.local_tag, &name.remote_tag}) {
        *part = part->substr(0, room);
        room -= part->size();
    }
}

} // namespace

call_identifier dialog_id_lookup(context_t subscription, sip_dialog_name name) {
    shorten(name);
    known_dialog* dialog = find_dialog([&](const known_dialog& known) {
        return known.subscription == subscription && known.matches(name);
    });
    if (!dialog) {
        const known_dialog* elsewhere = find_dialog([&](const known_dialog& known) {
            return !name.call_id.empty() && known.call_id == name.call_id && known.matches(name);
        });
        const call_identifier id = elsewhere ? elsewhere->id : kernel::create_guid();
        if (known_dialogs().size() == max_dialog_ids)
            known_dialogs().pop_front();
        dialog = &known_dialogs().emplace_back(subscription, id);
    }
    // Some servers name calls only while they ring, and later report one state for all calls
    // together. So the next call gets the same id.
    if (name.call_id.empty())
        *dialog = {subscription, dialog->id};
    dialog->complete(name);
    return dialog->id;
}

void dialog_id_remove(context_t subscription, const call_identifier& id) {
    std::erase_if(known_dialogs(), [&](const known_dialog& known) {
        return known.subscription == subscription && known.id == id;
    });
}

std::string dialog_id_reference(const call_identifier& id, early_only early) {
    const char* flag = early == early_only::yes ? ";early-only" : "";
    const known_dialog* known = find_dialog([&](const known_dialog& k) { return k.id == id; });
    if (!known)
        return lib_string("%H%s", id, flag);
    return lib_string("%s;to-tag=%s;from-tag=%s%s", known->call_id, known->local_tag,
                      known->remote_tag, flag);
}

} // namespace tarv_os
