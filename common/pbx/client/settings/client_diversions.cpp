#include "common/pbx/client/settings/client_diversions.h"

#include "common/pbx/admin/listings.h"
#include "common/pbx/admin/object_change.h"
#include "common/pbx/client/client_options.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

namespace {

// In the order of phone_user_config::div, which contains the stored targets.
constexpr std::pair<const char*, diversion_kind> diversion_kinds[] = {
    {"cfu", diversion_kind::cfu},
    {"cfb", diversion_kind::cfb},
    {"cfnr", diversion_kind::cfnr},
};

std::optional<size_t> diversion_index(std::string_view name) {
    for (size_t i = 0; i < std::size(diversion_kinds); ++i)
        if (name == diversion_kinds[i].first)
            return i;
    return std::nullopt;
}

party_record preset_of(const phone_user_config& phone, size_t index) {
    return {phone.div[index].e164.digits, phone.div[index].h323};
}

} // namespace

bool write_forwarding(xml_body_node update, const pbx_client_session& session) {
    bool has_targets = false;
    const auto add = [&](xml_body_node list, const char* kind, std::string_view number,
                         std::string_view name) {
        has_targets = true;
        list.add(kind).text_if_any("number", number).text_if_any("name", name);
    };
    const xml_body_node active = update.add("active");
    for (const auto& [name, kind] : diversion_kinds)
        if (const std::optional<sig_party> target = get_forward(session.user(), kind))
            add(active, name, lib_string("%n", target->number), target->name.utf8());
    const xml_body_node presets = update.add("preset");
    for (size_t i = 0; i < std::size(diversion_kinds); ++i)
        if (const party_record preset = preset_of(session.phone_settings().config(), i);
            !preset.empty())
            add(presets, diversion_kinds[i].first, preset.e164, preset.h323);
    return has_targets;
}

namespace {

// ---- Diversions without conditions

// The user's phone configuration as last written to the directory, even if it hasn't been read back
// yet.
const std::string& latest_own_phone(const pbx_client_session& session) {
    return session.pbx().store().latest(session.user()).phone;
}

// Stores only what differs from the inherited configuration.
void store_preset(pbx_client_session& session, size_t index, const party_record& target) {
    const phone_user_config inherited = session.phone_settings().inherited();
    phone_user_config phone = inherited;
    phone.merge_elements(latest_own_phone(session));
    phone.div[index] = {{target.e164}, target.h323};
    const phone_user_config whole_parts{.loc = inherited.loc, .keys = inherited.keys};
    phone.remove_text(whole_parts.write_xml({.passwords = true}), phone_removal::matching);
    std::string own = phone.write_xml({.passwords = true, .inherited = &inherited}, "phone");
    if (own == "<phone></phone>")
        own.clear();
    if (!own.empty() || !latest_own_phone(session).empty())
        object_modify(session.pbx(), nullptr,
                      {.guid = "*", .cn = session.user().cn(), .phone = std::move(own)});
}

party_record requested_target(const pbx_client_request& request) {
    return {request["number"], request["name"]};
}

void update_preset(pbx_client_session& session, const pbx_client_request& request) {
    if (const std::optional<size_t> index = diversion_index(request["type"]))
        store_preset(session, *index, requested_target(request));
}

void activate(pbx_client_session& session, size_t index, const party_record& target) {
    if (const sig_party party = target.party(); !party.empty()) // the target may be invalid
        set_forward(session.user(), diversion_kinds[index].second, party);
}

void update_and_activate_preset(pbx_client_session& session, const pbx_client_request& request) {
    update_preset(session, request);
    if (const std::optional<size_t> index = diversion_index(request["type"]))
        activate(session, *index, requested_target(request));
}

void activate_preset(pbx_client_session& session, const pbx_client_request& request) {
    const std::optional<size_t> index = diversion_index(request["type"]);
    if (!index)
        return;
    phone_user_config phone = session.phone_settings().inherited();
    phone.merge_elements(latest_own_phone(session));
    activate(session, *index, preset_of(phone, *index));
}

void deactivate_forwarding(pbx_client_session& session, const pbx_client_request& request) {
    if (const std::optional<size_t> index = diversion_index(request["type"]))
        clear_forward(session.user(), diversion_kinds[*index].second);
}

// ---- All rules

void show_diversions(pbx_client_session& session, const pbx_client_request&) {
    packet rules;
    xml_bools(rules, session.pbx()); // the boolean objects, for the conditions of rules
    xml_user_diversions(rules, session.pbx(), session.user().record().guid);
    xml_body_writer result(xml_declaration::none, "cd-result");
    result.root().add_xml(rules.str());
    session.queue_notification(result.to_packet());
}

// A rule while it is read. Its values are checked at the end.
struct diversion_draft {
    std::string type, condition, inverted;
    party_record target;
    std::string source_type;
    std::vector<diversion_record::source> sources;

    std::optional<diversion_record> finish() const;
};

std::optional<diversion_record> diversion_draft::finish() const {
    using source_rule = diversion_record::source_rule;
    const std::optional<size_t> index = diversion_index(type);
    if (!index || target.empty())
        return std::nullopt;
    diversion_record rule{.type = diversion_kinds[*index].second, .target = target};
    if (!condition.empty()) {
        if (!inverted.empty() && inverted != "true" && inverted != "false")
            return std::nullopt;
        rule.condition = {condition, inverted == "true"};
    }
    if (!source_type.empty() && !sources.empty()) {
        if (source_type != "do" && source_type != "dont")
            return std::nullopt;
        rule.callers = source_type == "do" ? source_rule::only : source_rule::all_but;
        rule.sources = sources;
    }
    return rule;
}

struct source_draft {
    party_record party;
    std::string external;

    std::optional<diversion_record::source> finish() const {
        if (external.empty())
            return party.empty() ? std::nullopt : std::optional(diversion_record::source{party});
        if (external != "true" && external != "false")
            return std::nullopt;
        return diversion_record::source{party, external == "true"};
    }
};

// Reads "/cd /type cfu /number 20 /src-type do /src /ext true /src.end /cd.end". None if an option
// is unknown or out of place.
class diversion_reader {
public:
    std::optional<std::vector<diversion_record>> read(const std::string& list) {
        for (const client_option& option : read_client_options(list))
            if (!read_option(option))
                return std::nullopt;
        return std::move(rules_);
    }

private:
    bool read_option(const client_option& option) {
        if (!rule_)
            return option.name == "cd" && (rule_.emplace(), true);
        return source_ ? read_source_option(option) : read_rule_option(option);
    }

    bool read_rule_option(const client_option& option) {
        if (option.name == "src") {
            source_.emplace();
            return true;
        }
        if (option.name == "cd.end") {
            if (const auto rule = rule_->finish())
                rules_.push_back(*rule);
            rule_.reset();
            return true;
        }
        const std::pair<const char*, std::string&> texts[] = {
            {"type", rule_->type},          {"bool", rule_->condition},
            {"bool-not", rule_->inverted},  {"src-type", rule_->source_type},
            {"number", rule_->target.e164}, {"name", rule_->target.h323},
        };
        return store(texts, option);
    }

    bool read_source_option(const client_option& option) {
        if (option.name == "src.end") {
            if (const auto source = source_->finish())
                rule_->sources.push_back(*source);
            source_.reset();
            return true;
        }
        const std::pair<const char*, std::string&> texts[] = {
            {"number", source_->party.e164},
            {"name", source_->party.h323},
            {"ext", source_->external},
        };
        return store(texts, option);
    }

    static bool store(std::span<const std::pair<const char*, std::string&>> texts,
                      const client_option& option) {
        for (const auto& [name, value] : texts)
            if (option.name == name) {
                value = option.value;
                return true;
            }
        return false;
    }

    std::vector<diversion_record> rules_;
    std::optional<diversion_draft> rule_;
    std::optional<source_draft> source_;
};

void update_diversions(pbx_client_session& session, const pbx_client_request& request) {
    if (auto rules = diversion_reader().read(request["diversions"]))
        object_modify(session.pbx(), nullptr,
                      {.guid = "*", .cn = session.user().cn(), .diversions = std::move(rules)});
}

const pbx_client_method diversion_methods[] = {
    {"cd-request", "", show_diversions},
    {"cd-update", "[diversions]", update_diversions},
    {"cfx-update", "type [number] [name]", update_preset},
    {"cfx-update-activate", "type [number] [name]", update_and_activate_preset},
    {"cfx-activate", "type", activate_preset},
    {"cfx-deactivate", "type", deactivate_forwarding},
};

} // namespace
} // namespace tarv_os
