#include "common/relay/call/relay_call_ids.h"

#include "common/os/kernel.h"
#include "common/relay/call/relay_entity.h"

namespace tarv_os {

relay_call_ids::relay_call_ids(relay_call_index& index, relay_entity& call)
    : index_(index), call_(call), conference_id_(kernel::create_guid()) {
    set_conference_id(conference_id_);
}

void relay_call_ids::set_conference_id(const guid& id) {
    conference_id_ = id;
    by_conference_.file(index_.by_conference, relay_call_index::key_of(id), call_.number, call_);
}

void relay_call_ids::file(text_index<relay_entity>::entry& entry, text_index<relay_entity>& index,
                          uint32_t id) {
    entry.remove();
    if (id && !call_.retired())
        entry.file(index, relay_call_index::key_of(id), call_.number, call_);
}

void relay_call_ids::set_transfer_id(uint32_t id) {
    file(by_transfer_, index_.by_transfer, transfer_id_ = id);
}

void relay_call_ids::set_pr_call_id(uint32_t id) {
    file(by_path_, index_.by_path, pr_call_id_ = id);
}

void relay_call_ids::offer_music(const id8& interface) {
    by_music_.file(index_.by_music, relay_call_index::key_of(interface), call_.number, call_);
}

void relay_call_ids::remove() {
    for (auto* entry : {&by_conference_, &by_transfer_, &by_path_, &by_music_})
        entry->remove();
}

} // namespace tarv_os
