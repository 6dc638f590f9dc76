// The running rooms of a conference, and their shares of the MCU devices.
#pragma once

#include "common/pbx/conference/participant_interface.h"
#include "common/pbx/users/pbx_user.h"

#include <map>

namespace tarv_os {

class pbx_registration;

// The share of one MCU device that serves one room.
struct pbx_conference_room_mcu_device {
    MEM_CLASS_DESCRIBED(pbx_conference_room_mcu_device, "pbx_conference_room_mcu_device",
                        describe_by_dump<pbx_conference_room_mcu_device>)
    enum class state : uint8_t { idle, calling, connected };

    conference_mcu_device device; // media and channels are those of the room; numbers are left out
    party_number to_dial;
    party_number connected; // the number that later callers dial
    state now = state::idle;

    bool has(uint32_t media) const { return device.media & media; }
    std::string dump() const;
};
using mcu_share = pbx_conference_room_mcu_device;

class pbx_conference_room_member {
public:
    // The device has answered, or the call to it has ended.
    virtual void device_changed(const mcu_share& share) = 0;
    virtual bool uses_device(const mcu_share& share) const = 0;
    virtual std::string dump() const = 0;

protected:
    ~pbx_conference_room_member() = default;
};

struct pbx_conference_room {
    MEM_CLASS_DESCRIBED(pbx_conference_room, "pbx_conference_room",
                        describe_by_dump<pbx_conference_room>)

    uint32_t number = 0;
    uint16_t digits = 0;
    std::string pin;
    int64_t start = 0;
    int64_t end = 0; // end of the reservation; the room stays open
    std::vector<std::unique_ptr<mcu_share>> shares;
    std::vector<pbx_conference_room_member*> members;

    bool is_full() const;
    void device_connected(mcu_share& share, const party_number& connected);
    void release_device(mcu_share& share); // does nothing while a member still uses the device
    std::string dump() const;

private:
    void notify_members(const mcu_share& share);
};

// Shared by the object and its participants: a participant may still need it while the handler runs
// that has deleted the object. A room is listed while it has members, and exists until the last of
// them drops its room_ptr.
class conference_rooms {
public:
    using room_ptr = std::shared_ptr<pbx_conference_room>;
    struct admission {
        room_result result;
        room_ptr room = {};
    };

    explicit conference_rooms(pbx_user& user) : user_(user.ref()) {}

    pbx_user* user() const { return user_; } // null after the user's removal
    const pbx_conference_config& config() const { return config_; }
    void configure(pbx_conference_config config);
    const pbx_registration* registration_of(const conference_mcu_device& device) const;

    bool is_free(uint32_t number) const;
    admission join(uint32_t number, pbx_conference_room_member& member);
    admission create(const conference_room_plan& plan, pbx_conference_room_member& member);
    void leave(pbx_conference_room& room, pbx_conference_room_member& member);

private:
    admission open(const conference_room_plan& plan, uint32_t needed_media,
                   pbx_conference_room_member& member);
    std::unique_ptr<mcu_share> share_of(const conference_mcu_device& device, uint32_t media,
                                        uint16_t channels) const;

    const user_ref user_;
    pbx_conference_config config_;
    std::vector<std::shared_ptr<void>> listed_; // devices and plans, for their memory classes
    std::map<uint32_t, room_ptr> by_number_;
};

} // namespace tarv_os
