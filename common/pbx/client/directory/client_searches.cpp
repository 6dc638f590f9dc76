#include "common/pbx/client/directory/client_searches.h"

#include "common/lib/str.h"
#include "common/pbx/client/client.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

static const pbx_client_method directory_search_method("dirsearch-request", "filter [type]",
                                                       [](pbx_client_session& session,
                                                          const pbx_client_request& request) {
                                                           session.searches().search(request);
                                                       });

// ---- The directories

pbx_client_searches::pbx_client_searches(pbx_client_session& session) : session_(session) {
    const auto& directories = session.phone_settings().config().ldap;
    const phone_ldap_config& internal = directories[1];
    const char* pbx_name = session.pbx().module().instance_name();
    if (internal.enable.on)
        internal_.config =
            std::make_unique<pbx_client_ldap_config>(directory_kind::internal, internal, pbx_name);
    phone_ldap_config external = directories[2];
    const pbx_settings& settings = session.pbx().settings();
    if (!ip_addr_is_unspecified(settings.ldap_server) && settings.ldap_port) {
        external.addr = settings.ldap_server;
        external.port = settings.ldap_port;
    }
    if (external.enable.on)
        external_.config =
            std::make_unique<pbx_client_ldap_config>(directory_kind::external, external, pbx_name);
}

pbx_client_searches::~pbx_client_searches() {
    for (const side* each : {&internal_, &external_})
        if (pbx_client_ldap* search = each->search)
            search->release();
}

pbx_client_ldap* pbx_client_searches::create_external(pbx_client_ldap_user& user) const {
    return external_.config ? pbx_client_ldap::create(session_.client(), *external_.config, user)
                            : nullptr;
}

// ---- Searching

void pbx_client_searches::search(const pbx_client_request& request) {
    constexpr size_t max_text = 127;
    std::string text = ldap_filter_escape_keep_wildcards(request["filter"]);
    if (text.size() > max_text) // a truncated text would find something else
        text.clear();
    wanted_ = {.query = {.by = request.is("mode", "any") ? directory_query::field::any
                                                         : directory_query::field::names,
                         .text = std::move(text)},
               .internal = !request.is("type", "ext"),
               .external = !request.is("type", "int") &&
                           !session_.client().options().disable_search_external};
    start();
}

void pbx_client_searches::start() {
    if (!wanted_ || internal_.busy || external_.busy)
        return;
    const wanted next = *std::exchange(wanted_, std::nullopt);
    internal_.busy = next.internal && prepare(internal_);
    external_.busy = next.external && prepare(external_);
    running_ = true;
    // The first search may end within start(). Mark both searches as busy first, or the result
    // would be sent without waiting for the second one.
    const bool in_external = external_.busy;
    if (internal_.busy)
        internal_.search->start(next.query);
    if (in_external)
        external_.search->start(next.query);
    finish_if_idle();
}

bool pbx_client_searches::prepare(side& in) {
    if (in.config && !in.search)
        in.search = pbx_client_ldap::create(session_.client(), *in.config, *this);
    return in.search;
}

// ---- Results

bool pbx_client_searches::by_name::operator()(const std::string& a, const std::string& b) const {
    return str::casecmp(a, b) < 0;
}

void pbx_client_searches::search_result(pbx_client_ldap& from,
                                        std::vector<pbx_client_directory_entry> found) {
    (internal_.search.get() == &from ? internal_ : external_).busy = false;
    for (pbx_client_directory_entry& entry : found)
        add(std::move(entry));
    finish_if_idle();
}

void pbx_client_searches::search_closed(pbx_client_ldap& closed) {
    side& at = internal_.search.get() == &closed ? internal_ : external_;
    at.search = nullptr;
    at.busy = false;
    finish_if_idle();
}

static const pbx_location& top_of(const pbx_location& node) {
    constexpr int max_depth = 8;
    const pbx_location* top = &node;
    for (int depth = 0; depth < max_depth && top->above(); ++depth)
        top = top->above();
    return *top;
}

// Converts a number as dialled in the root node to the number to dial from the user's node. Called
// users without a node aren't below the root, so users below it dial them without escape digits.
std::string pbx_client_searches::dialled_from_user(const std::string& number) const {
    const number_plan& plan = session_.pbx().numbers();
    const pbx_location& own = session_.user().node();
    const party_number from_top = party_number::from_text(number);
    const pbx_destination found = plan.find(top_of(own), from_top);
    const pbx_location& top = top_of(found ? found.object->node() : own);
    return std::string(plan.as_dialled(from_top, top, own).digits());
}

// Merges entries that are in both directories.
void pbx_client_searches::add(pbx_client_directory_entry entry) {
    for (auto& each : entry.numbers)
        if (each.from_root)
            each.number = dialled_from_user(each.number);
    const auto [at, is_new] = found_.try_emplace(entry.key, entry);
    if (!is_new)
        std::ranges::move(entry.numbers, std::back_inserter(at->second.numbers));
}

static void write_directory_entry(const pbx_client_directory_entry& entry, xml_body_node parent) {
    const xml_body_node result = parent.add("result").attribute("name", entry.key);
    for (const auto& number : entry.numbers)
        result.add("dial")
            .attribute("type", number.from == directory_kind::internal ? "int" : "ext")
            .text_if_any("description", number.description)
            .text_if_any("number", number.number)
            .text_if_any("name", number.name);
    for (const std::string& line : entry.details)
        result.add("detail").attribute("text", line);
}

void pbx_client_searches::finish_if_idle() {
    if (!running_ || internal_.busy || external_.busy)
        return;
    running_ = false;
    xml_body_writer results(xml_declaration::none, "dirsearch-result");
    for (const auto& [name, entry] : found_)
        write_directory_entry(entry, results.root());
    found_.clear();
    session_.queue_notification(results.to_packet());
    start();
}

} // namespace tarv_os
