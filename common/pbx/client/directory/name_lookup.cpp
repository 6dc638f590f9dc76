#include "common/pbx/client/directory/name_lookup.h"

#include "common/pbx/client/client_session.h"
#include "common/pbx/client/directory/client_searches.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

name_lookup::name_lookup(const pbx_client_session& session, const std::string& number,
                         std::function<void(const std::string& name)> report)
    : dialling_(session.phone_settings().dialling()), number_(number), report_(std::move(report)),
      search_(number.empty() ? nullptr : session.searches().create_external(*this)) {
    if (!search_)
        return;
    directory_query query{.by = directory_query::field::number, .text = ldap_filter_escape(number)};
    if (const auto pattern = dialling_.convert(number, number_form::pattern))
        query.other_forms.push_back(ldap_filter_escape_keep_wildcards(*pattern));
    if (const auto alternative = dialling_.convert(number, number_form::alternative))
        query.other_forms.push_back(ldap_filter_escape(*alternative));
    search_->start(std::move(query));
}

name_lookup::~name_lookup() {
    release();
}

void name_lookup::release() {
    if (pbx_client_ldap* search = search_.take())
        search->release();
}

void name_lookup::search_result(pbx_client_ldap& from,
                                std::vector<pbx_client_directory_entry> found) {
    const auto report = std::exchange(report_, nullptr); // the call may delete this object
    const auto has_number = [&](const pbx_client_directory_entry& entry) {
        return std::ranges::any_of(entry.numbers, [&](const auto& number) {
            return dialling_.is_same(number_, number.number);
        });
    };
    if (const auto party = std::ranges::find_if(found, has_number); party != found.end())
        report(party->key);
    from.release();
}

} // namespace tarv_os
