// The ids by which other calls of a relay find a call.
#pragma once

#include "common/lib/format_value.h"
#include "common/lib/identifiers.h"
#include "common/lib/text_index.h"

namespace tarv_os {

class relay_entity;

struct relay_call_index {
    static std::string key_of(const auto& bytes) { return {bytes.begin(), bytes.end()}; }
    static std::string key_of(uint32_t id) { return std::to_string(id); }

    text_index<relay_entity> by_conference, by_transfer, by_path, by_music;
};

class relay_call_ids {
public:
    relay_call_ids(relay_call_index& index, relay_entity& call);

    const guid& conference_id() const { return conference_id_; }
    uint32_t transfer_id() const { return transfer_id_; } // 0 if none
    uint32_t pr_call_id() const { return pr_call_id_; }   // id of a path replacement; 0 if none
    void set_conference_id(const guid& id);
    void set_transfer_id(uint32_t id);
    void set_pr_call_id(uint32_t id);

    // Lets other held calls at the interface use this call's music.
    void offer_music(const id8& interface);
    void remove_music() { by_music_.remove(); }
    void remove(); // the call can't be found after this

private:
    void file(text_index<relay_entity>::entry& entry, text_index<relay_entity>& index, uint32_t id);

    relay_call_index& index_;
    relay_entity& call_;
    guid conference_id_;
    uint32_t transfer_id_ = 0, pr_call_id_ = 0;
    text_index<relay_entity>::entry by_conference_, by_transfer_, by_path_, by_music_;
};

} // namespace tarv_os
