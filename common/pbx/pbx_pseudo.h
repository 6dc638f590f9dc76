// Special objects: entries of the directory whose `pseudo` element names a type with logic of its
// own, such as a trunk or a conference.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/document/xml.h"
#include "common/voip/cause.h"
#include "common/voip/fty/fty_presence.h"

#include <memory>

namespace tarv_os {

class pbx_api;
class pbx_connector_api;
class pbx_gui_info;
class pbx_user;
struct sig_event_setup;

// The logic of one special object. Its user owns it, and deletes it before the user itself ends.
class pbx_pseudo_user {
public:
    pbx_pseudo_user() = default;
    pbx_pseudo_user(const pbx_pseudo_user&) = delete;
    virtual ~pbx_pseudo_user() = default;

    // Applies a changed `pseudo` element. False: the object is deleted and created again.
    virtual bool update_config(const xml_io&, xml_io::index /*pseudo*/) { return false; }
    // config_xml() adds the stored settings to the `pseudo` element, and info_xml() the present
    // state. The element already has its "type".
    virtual void config_xml(xml_io&, xml_io::index /*pseudo*/) const {}
    virtual void info_xml(xml_io&, xml_io::index /*pseudo*/) const {}
    // Adds only those lists of info_xml() that are stored in the directory.
    virtual void stored_lists_xml(xml_io&, xml_io::index /*pseudo*/) const {}
    virtual void release() {} // the object's user is about to be removed

    // Whether every number that begins with the object's own number reaches it, as with a gateway.
    virtual bool is_gateway() const { return false; }

    // Handles a call to the object. Returns none if the PBX must treat it as a call to a user, and
    // false to refuse it with the cause. If the leg has got a new peer, the call isn't refused.
    virtual std::optional<bool> setup(pbx_user& /*caller*/, pbx_connector_api& /*leg*/,
                                      sig_event_setup&, std::vector<event>& /*facilities*/,
                                      cause_ie& /*cause*/) {
        return std::nullopt;
    }
    // Adapts the connected number that a device of the object has sent.
    virtual void adapt_connected_number(party_number&) const {}
    // Whether a diverted call may be handed back to the line that brought it; adapts the numbers.
    virtual bool reroutes(party_number& /*called*/, party_number& /*diverting*/) const {
        return false;
    }

    // True if subscriptions must not reach the object's devices.
    virtual bool refuses_subscriptions() const { return false; }
    virtual bool may_watch_any_group() const { return false; }
    virtual void filter_presence(std::vector<fty_event_presence_notify>&) const {}
    virtual void gui_command(pbx_gui_info& /*from*/, std::string_view /*command*/) {}
};

// A type of special objects: a static object that registers itself.
class pbx_pseudo_handler {
public:
    // Properties of a type that decide what the administration's editor offers.
    struct traits {
        bool endpoint = true;
        bool sends_number = false;
        bool no_registrations = false;
        bool hides_devices = false;
        // Settings that apply to the type, such as ".busy-out.cfnr."; null: all.
        const char* settings = nullptr;
    };

    pbx_pseudo_handler(const char* type, const char* text, traits common);
    pbx_pseudo_handler(const pbx_pseudo_handler&) = delete;

    // Returns null if the type refuses the configuration.
    virtual std::unique_ptr<pbx_pseudo_user> create(pbx_api& pbx, pbx_user& user, const xml_io& xml,
                                                    xml_io::index pseudo) const = 0;
    // Converts the editor's options, whose values are URL-encoded, to the `pseudo` element. `error`
    // describes invalid options.
    virtual packet type_xml(arguments options, text& error) const;
    virtual void limits_xml(xml_io&, xml_io::index /*element*/) const {}

    const char* type() const { return type_; }
    const char* display_text() const { return text_; }
    const traits& common() const { return common_; }

    static const pbx_pseudo_handler* find(std::string_view type);
    // First of all types, sorted by name.
    static const pbx_pseudo_handler* first() { return first_; }
    const pbx_pseudo_handler* next() const { return next_; }

protected:
    ~pbx_pseudo_handler() = default;

private:
    static inline constinit pbx_pseudo_handler* first_ = nullptr;

    const char* type_;
    const char* text_;
    traits common_;
    pbx_pseudo_handler* next_ = nullptr;
};

} // namespace tarv_os
