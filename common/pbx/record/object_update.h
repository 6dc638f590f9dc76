// A requested change to a user or another object.
#pragma once

#include "common/lib/list.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/record/user_record.h"

#include <map>

namespace tarv_os {

// Elements that a form or a client has written. The directory stores them as written, although the
// PBX itself writes their attributes in another order.
class written_elements {
public:
    // Reads the element into a new entry of the list.
    template <class Part>
    void add_to(std::vector<Part>& list, const std::string& element) {
        list.push_back(read_record<Part>(stored_xml(element).root()));
        by_own_text_.insert_or_assign(xml_text_of(list.back()), element);
    }
    // Replaces the text that the PBX has written for an element by the original text.
    void restore(ldap_mods& mods) const;

private:
    std::map<std::string, std::string> by_own_text_; // the key is what the PBX would write
};

// Members that aren't set leave the object's values unchanged; an empty text or list clears them.
struct pbx_object_update {
    template <class Part>
    using list = std::optional<std::vector<Part>>;

    // The object to change is given by `guid` or, if that isn't set, by `object`. If neither is
    // set, the change creates an object.
    std::optional<tarv_os::guid> object;
    // 32 hexadecimal digits; "*" for the object named `cn`; or "?" for that object, which is
    // created if it doesn't exist.
    std::optional<std::string> guid;

    std::optional<std::string> cn;
    std::optional<std::string> dn;
    std::optional<std::string> h323;
    std::optional<std::string> e164;
    std::optional<std::string> hw_id;
    std::optional<std::string> email; // addresses separated by ';'
    std::optional<bool> h323_email;
    std::optional<std::string> loc;
    std::optional<std::string> node;
    std::optional<std::string> fake;
    std::optional<std::string> text;
    std::optional<std::string> url;
    std::optional<std::string> pwd; // the new password in clear text
    std::optional<std::string> type;
    user_settings settings; // stored only where they differ from what the templates give
    std::optional<std::string> gi;
    std::optional<bool> local;
    std::optional<admin_level> admin;
    std::optional<std::string> admin_node;
    std::optional<std::string> admin_pbx;
    std::optional<bool> critical;
    std::optional<bool> hide;
    std::optional<bool> no_dev;
    std::optional<std::string> config;
    std::optional<std::string> pseudo; // XML; `others` and `phone` are XML, too

    list<membership_record> groups;
    list<diversion_record> diversions;
    list<fork_record> forks;
    list<std::string> others;
    list<device_record> devices;
    list<profile_record> profiles;
    list<allow_record> allows;
    list<presence_record> presence;
    list<wakeup_record> wakeups;
    std::optional<std::string> phone;
    list<std::string> rep;
    list<std::string> phys;

    written_elements elements; // the XML from which these lists were read

    // Applies everything but the password. `inherited` has the settings of the record's templates.
    void apply_to(user_record& record, const user_settings& inherited) const;
};

} // namespace tarv_os
