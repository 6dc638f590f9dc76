#include "common/pbx/conference/conference_room.h"

#include "common/pbx/conference/conference_trace.h"
#include "common/pbx/users/user_registrations.h"

namespace tarv_os {

std::string pbx_conference_room_mcu_device::dump() const {
    std::string out = device.dump() + lib_string("        number to dial %n", to_dial);
    if (now == state::connected)
        out += lib_string(" | connected number %n", connected);
    return out + "\r\n";
}

// ---- One room

bool pbx_conference_room::is_full() const {
    const size_t limit = shares.empty() ? 0 : shares.front()->device.channels;
    return limit && members.size() >= limit;
}

void pbx_conference_room::device_connected(mcu_share& share, const party_number& connected) {
    if (std::exchange(share.now, mcu_share::state::connected) == mcu_share::state::connected)
        return;
    share.connected = connected.digit_count() ? connected : share.to_dial;
    notify_members(share);
}

void pbx_conference_room::release_device(mcu_share& share) {
    if (std::ranges::any_of(members, [&](auto* member) { return member->uses_device(share); }))
        return;
    share.connected = {};
    if (std::exchange(share.now, mcu_share::state::idle) == mcu_share::state::calling)
        notify_members(share);
}

void pbx_conference_room::notify_members(const mcu_share& share) {
    for (pbx_conference_room_member* member : std::vector(members))
        if (std::ranges::count(members, member))
            member->device_changed(share);
}

std::string pbx_conference_room::dump() const {
    std::string out = lib_string(" pbx conference room\r\n    room number: %s | pin %s | start %s ",
                                 room_number_text(number, digits), masked_pin(pin, "-"),
                                 conference_time_text(start));
    if (end)
        out += lib_string("| end %s ", conference_time_text(end));
    out += "\r\n";
    for (const auto& share : shares)
        out += share->dump();
    for (const pbx_conference_room_member* member : members)
        out += member->dump();
    return out;
}

// ---- All rooms

// Objects by which scripts count and dump the present configuration.
struct pbx_conference_mcu_device {
    MEM_CLASS_DESCRIBED(pbx_conference_mcu_device, "pbx_conference_mcu_device",
                        describe_by_dump<pbx_conference_mcu_device>)
    const conference_mcu_device& entry;
    std::string dump() const { return entry.dump(); }
};

struct pbx_conference_static_room {
    MEM_CLASS_DESCRIBED(pbx_conference_static_room, "pbx_conference_static_room",
                        describe_by_dump<pbx_conference_static_room>)
    const conference_room_plan& entry;
    std::string dump() const { return entry.dump(); }
};

struct pbx_conference_reservation {
    MEM_CLASS_DESCRIBED(pbx_conference_reservation, "pbx_conference_reservation",
                        describe_by_dump<pbx_conference_reservation>)
    const conference_room_plan& entry;
    std::string dump() const { return entry.dump(); }
};

void conference_rooms::configure(pbx_conference_config config) {
    listed_.clear();
    config_ = std::move(config);
    for (const conference_mcu_device& device : config_.devices)
        listed_.push_back(std::make_unique<pbx_conference_mcu_device>(device));
    for (const conference_room_plan& plan : config_.static_rooms)
        listed_.push_back(std::make_unique<pbx_conference_static_room>(plan));
    for (const conference_room_plan& plan : config_.reservations)
        listed_.push_back(std::make_unique<pbx_conference_reservation>(plan));
    for (const auto& [number, room] : by_number_)
        if (const auto* plan = config_.find_reservation(number, kernel::get_date());
            plan && config_.with_reservations) {
            room->pin = plan->pin;
            room->end = plan->reserved->end;
        }
}

const pbx_registration*
conference_rooms::registration_of(const conference_mcu_device& device) const {
    return user() ? user()->registrations().find_device(device.hw) : nullptr;
}

bool conference_rooms::is_free(uint32_t number) const {
    const std::string digits = room_number_text(number, config_.room_number_length);
    const std::string_view desk = config_.operator_number.digits();
    const bool leads_to_operator = config_.operator_enabled && config_.room_number_length &&
                                   !desk.empty() &&
                                   (digits.starts_with(desk) || desk.starts_with(digits));
    return !by_number_.contains(number) && !leads_to_operator &&
           !config_.find_static_room(number) &&
           !(config_.with_reservations && config_.find_reservation(number));
}

conference_rooms::admission conference_rooms::join(uint32_t number,
                                                   pbx_conference_room_member& member) {
    if (const auto found = by_number_.find(number); found != by_number_.end()) {
        if (found->second->is_full())
            return {room_result::full};
        found->second->members.push_back(&member);
        return {room_result::entered, found->second};
    }
    const conference_room_plan* plan = config_.find_static_room(number);
    if (!plan && config_.with_reservations)
        plan = config_.find_reservation(number, kernel::get_date());
    if (plan)
        return open(*plan, plan->media, member);
    if (config_.with_reservations || config_.room_number_length)
        return {room_result::unknown};
    return create({.number = number, .media = conference_media::all, .pin = config_.pin}, member);
}

conference_rooms::admission conference_rooms::create(const conference_room_plan& plan,
                                                     pbx_conference_room_member& member) {
    if (!is_free(plan.number))
        return {room_result::in_use};
    return open(plan, conference_media::audio, member);
}

conference_rooms::admission conference_rooms::open(const conference_room_plan& plan,
                                                   uint32_t needed_media,
                                                   pbx_conference_room_member& member) {
    using namespace conference_media;
    std::vector<std::unique_ptr<mcu_share>> shares;
    uint32_t wanted = plan.media, covered = 0;
    for (const bool best_fit : {true, false}) // keeps devices with video free for rooms with video
        for (const conference_mcu_device& device : config_.devices) {
            const bool fits = device.media & audio && !((device.media ^ wanted) & video);
            if (!(device.media & wanted) || (best_fit && !fits) || !registration_of(device))
                continue;
            if (auto share = share_of(device, wanted, plan.channels)) {
                shares.push_back(std::move(share));
                wanted &= ~device.media;
                covered |= device.media;
            }
        }
    if (needed_media & ~covered)
        return {room_result::no_resources};

    const room_ptr room = std::make_unique<pbx_conference_room>();
    room->number = plan.number;
    room->digits = config_.room_number_length;
    room->pin = plan.pin;
    room->start = kernel::get_date();
    room->end = plan.reserved ? plan.reserved->end : 0;
    room->shares = std::move(shares);
    room->members = {&member};
    by_number_.emplace(plan.number, room);
    conference_trace(config_, "PBX_CONFERENCE_ROOM", room.get(), "new");
    return {room_result::entered, room};
}

// Null when the device has too few channels left, or no number.
std::unique_ptr<mcu_share> conference_rooms::share_of(const conference_mcu_device& device,
                                                      uint32_t media, uint16_t channels) const {
    int64_t free_channels = device.channels;
    std::vector<party_number> free_numbers = device.numbers;
    for (const auto& [number, room] : by_number_)
        for (const auto& share : room->shares)
            if (share->device.hw == device.hw) {
                free_channels -= share->device.channels;
                std::erase_if(free_numbers, [&](const party_number& each) {
                    return share->to_dial.digits().starts_with(each.digits());
                });
            }
    if (free_channels < channels || (free_numbers.empty() && !device.numbers.empty()))
        return nullptr;

    auto share = std::make_unique<mcu_share>();
    share->device = {.hw = device.hw,
                     .same_vendor = device.same_vendor,
                     .media = device.media & (media | conference_media::fake_audio),
                     .channels = channels};
    if (device.same_vendor)
        share->to_dial = party_number::from_text("*1#");
    else if (!free_numbers.empty())
        share->to_dial = free_numbers.front();
    return share;
}

void conference_rooms::leave(pbx_conference_room& room, pbx_conference_room_member& member) {
    std::erase(room.members, &member);
    if (!room.members.empty())
        return;
    conference_trace(config_, "PBX_CONFERENCE_ROOM", &room, "deleted.");
    by_number_.erase(room.number);
}

} // namespace tarv_os
