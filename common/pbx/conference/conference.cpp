// The special object "conference", and the map of this folder.
//
//   conference_config.h   settings, MCU devices, static rooms and reservations
//   participant.h         one call to the object
//   participant_media.h   the media between the caller and the devices
//   ivr.h                 the dialogues that lead the caller into a room
//   conference_room.h     the running rooms, and their shares of the devices
//   conference_legs.h     the participant's calls to the announcement source and to the devices
//   share_filter.h        divides the caller's media among the devices
//   conference_im.h       the chat room
#include "common/pbx/conference/conference_im.h"
#include "common/pbx/conference/conference_trace.h"
#include "common/pbx/conference/participant.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_presence.h"

namespace tarv_os {

class pbx_conference final : public pbx_pseudo_user, private pbx_connector_info {
public:
    MEM_CLASS_DESCRIBED(pbx_conference, "pbx_conference", describe_by_dump<pbx_conference>)

    pbx_conference(pbx_user& user, const xml_io& xml, xml_io::index pseudo)
        : user_(user), rooms_(std::make_shared<conference_rooms>(user)),
          im_(user, config(), mem_stamp(this)) {
        update_config(xml, pseudo);
        conference_trace(config(), "PBX_CONFERENCE", this, "new.");
        user.calls().add_connector_info(*this);
    }
    ~pbx_conference() override { release(); }

    std::string dump() const {
        std::string out = " pbx conference\r\n";
        for (const conference_mcu_device& device : config().devices)
            if (const pbx_registration* registration = rooms_->registration_of(device))
                out += lib_string("    mcu-device %s registered: %a\r\n", device.hw,
                                  registration->endpoint().addr);
        return out + config().dump();
    }

private:
    const pbx_conference_config& config() const { return rooms_->config(); }

    bool update_config(const xml_io& xml, xml_io::index pseudo) override {
        rooms_->configure(pbx_conference_config::read_xml({&xml, pseudo}));
        return true;
    }

    void config_xml(xml_io& xml, xml_io::index pseudo) const override {
        config().write_settings({xml, pseudo});
    }

    void stored_lists_xml(xml_io& xml, xml_io::index pseudo) const override {
        config().write_devices({xml, pseudo});
        config().write_rooms({xml, pseudo});
    }

    void info_xml(xml_io& xml, xml_io::index pseudo) const override {
        config().write_limits({xml, pseudo});
        config().write_devices({xml, pseudo}, "\r\n");
        config().write_rooms({xml, pseudo}, "\r\n");
        for (const conference_mcu_device& device : config().devices)
            if (const pbx_registration* registration = rooms_->registration_of(device)) {
                xml.add_content(pseudo, "\r\n");
                const xml_io::index element = xml.add_tag(pseudo, "mcu-device-reg");
                xml.add_attrib(element, "hw", device.hw);
                xml.add_attrib_ip(element, "addr", registration->endpoint().addr);
            }
    }

    void release() override {
        for (const uint32_t id : std::exchange(participants_, {}))
            if (pbx_connector_api* leg = user_.pbx().legs().find(id))
                static_cast<pbx_conference_user_call*>(leg)->finish(cause_ie::of(cause_normal));
    }

    bool is_gateway() const override { return true; }

    std::optional<bool> setup(pbx_user& caller, pbx_connector_api& leg, sig_event_setup& setup,
                              std::vector<event>& facilities, cause_ie& cause) override {
        conference_trace(config(), "PBX_CONFERENCE", this,
                         lib_string("setup from %s, dialed number %n.",
                                    caller.address().h323.utf8(), setup.cdpn));
        // Refuse a call without media: it only serves a phone's lamp, but would take a place in the
        // room. Refuse another conference, too: it would never hang up. If it calls for
        // announcements, its call would place the next one, without end.
        if (!leg.marks().has_media || leg.marks().is_conference) {
            cause = cause_ie::of(cause_incompatible_destination);
            return false;
        }
        const auto registered = [&](const auto& device) { return rooms_->registration_of(device); };
        if (std::ranges::none_of(config().devices, registered)) {
            cause = cause_ie::of(cause_temporary_failure);
            return false;
        }
        const auto rest = str::after_prefix(setup.cdpn.digits(), user_.address().number.digits());
        if (!rest) {
            cause = cause_ie::of(cause_invalid_number);
            return false;
        }
        leg_table& legs = user_.pbx().legs();
        std::erase_if(participants_, [&](uint32_t id) { return !legs.find(id); });
        auto& participant = legs.make<pbx_conference_user_call>(rooms_, caller);
        participants_.push_back(participant.id());
        participant.start(leg, setup, clone_facilities(facilities), std::string(*rest));
        cause = participant.state().cause();
        return !participant.ended();
    }

    void filter_presence(std::vector<fty_event_presence_notify>& entries) const override {
        for (fty_event_presence_notify& entry : entries)
            if (entry.contact.view().starts_with(user_presence::phones) ||
                entry.contact.view().starts_with(user_presence::chats))
                entry.status = 0; // 0 means "open"
    }

    // MCU devices may only receive calls.
    void connector_added(pbx_connector_api& leg, const leg_start& start) override {
        constexpr uint8_t incoming_calls_barred = 54;
        if (!start.to_endpoint)
            leg.release(cause_ie::of(incoming_calls_barred));
    }

    pbx_user& user_;
    const std::shared_ptr<conference_rooms> rooms_;
    pbx_conference_im im_;
    std::vector<uint32_t> participants_; // leg ids; some of the legs may have ended
};

static const class pbx_conference_handler final : public pbx_pseudo_handler {
public:
    pbx_conference_handler() : pbx_pseudo_handler("conference", "Conference", {}) {}

    std::unique_ptr<pbx_pseudo_user> create(pbx_api&, pbx_user& user, const xml_io& xml,
                                            xml_io::index pseudo) const override {
        return std::make_unique<pbx_conference>(user, xml, pseudo);
    }

    packet type_xml(arguments options, text& error) const override {
        return conference_xml_of_options(options, error);
    }

    void limits_xml(xml_io& xml, xml_io::index element) const override {
        pbx_conference_config::write_limits({xml, element});
    }
} the_conference_handler;

} // namespace tarv_os
