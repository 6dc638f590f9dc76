#include "common/protocol/sip/dialog/sip_call_service.h"

#include "common/protocol/sip/body/sip_presence.h"

namespace tarv_os {

static auto indicates(const call_identifier& dialog_id) {
    return [dialog_id](const auto& entry) { return entry->dialog_id == dialog_id; };
}

std::string sip_call_service::describe() const {
    return lib_string("fty_type=%x gpi_ctx_count=%u", facility_, indicated_.size());
}

sip_gpi_ctx& sip_call_service::indicate(const call_identifier& dialog_id) {
    constexpr size_t most = 10;
    if (const auto known = std::ranges::find_if(indicated_, indicates(dialog_id));
        known != indicated_.end())
        return **known;
    indicated_.push_back(std::make_unique<sip_gpi_ctx>(dialog_id));
    if (indicated_.size() > most)
        indicated_.pop_front();
    return *indicated_.back();
}

void sip_call_service::stop_indicating(const call_identifier& dialog_id) {
    std::erase_if(indicated_, indicates(dialog_id));
}

const sip_gpi_ctx* sip_call_service::find_indicated(const call_identifier& dialog_id) const {
    const auto found = std::ranges::find_if(indicated_, indicates(dialog_id));
    return found == indicated_.end() ? nullptr : found->get();
}

const sip_gpi_ctx* sip_call_service::first_indicated() const {
    return indicated_.empty() ? nullptr : indicated_.front().get();
}

packet sip_call_service::add_presences(std::span<const event> presences, const char* boundary,
                                       const text& resource) {
    if (!sip_presence_encode_list(presences_, presences, boundary, resource))
        return {};
    return std::exchange(presences_, {});
}

} // namespace tarv_os
