#include "common/protocol/httpclient/httpclient_tables.h"

#include "common/lib/str.h"
#include "common/os/hidden_password.h"
#include "common/os/vars.h"

namespace tarv_os {

httpclient_tables::httpclient_tables(const char* module) {
    const auto read = [&](const char* variable, int index) -> std::optional<std::string> {
        const auto record = the_vars ? the_vars->read(module, variable, index) : std::nullopt;
        return record ? std::optional(std::string(record->str())) : std::nullopt;
    };
    for (int i = 0; i < size; ++i) {
        const std::string url = read("URL", i).value_or("");
        if (url.empty())
            continue;
        const auto user = read("USER", i);
        const auto password = read("PASS", i);
        if (user && password)
            accounts_.push_back({str::url_decode(url), *user, *password, i});
    }
    for (int i = 0; i < size; ++i)
        if (const auto name = read("NOPROXY-NAME", i); name && !name->empty())
            domains_.push_back(*name);
    for (int i = 0; i < size; ++i) {
        const std::string addr = read("NOPROXY-ADDR", i).value_or("");
        const std::string mask = addr.empty() ? "" : read("NOPROXY-MASK", i).value_or("");
        const network entry{str::to_ip(addr).address, str::to_ip(mask).address};
        if (!mask.empty() && !ip_addr_is_any(entry.addr) &&
            std::ranges::any_of(entry.mask.bytes, [](uint8_t b) { return b != 0xff; }))
            networks_.push_back(entry);
    }
}

// Compares the beginning of the wanted URL. If the account's URL ends within its host, the host
// must end there, too: the password for "http://a.example" must not be sent to
// "a.example.b.example".
bool httpclient_tables::account::is_for(std::string_view wanted) const {
    const auto rest = str::after_prefix(wanted, url);
    if (!rest || url.empty())
        return false;
    const size_t scheme = url.find("://");
    const bool ends_in_host =
        url.find_first_of("/?", scheme == url.npos ? 0 : scheme + 3) == url.npos;
    return !ends_in_host || !str::is_alnum(url.back()) || rest->empty() ||
           rest->find_first_of("/:?") == 0;
}

void httpclient_tables::fill_credentials(httpclient_event_get_config& question) const {
    size_t longest = 0;
    for (const account& each : accounts_) {
        if (each.url.size() <= longest || !each.is_for(question.url))
            continue;
        longest = each.url.size();
        question.user = each.user;
        question.password = each.password;
    }
}

bool httpclient_tables::bypass_proxy(const httpclient_event_get_config& question) const {
    if (question.domain)
        return std::ranges::any_of(domains_, [&](const std::string& tail) {
            return question.domain.view().ends_with(tail);
        });
    return ip_addr_is_any(question.addr) ||
           std::ranges::any_of(networks_, [&](const network& each) {
               return ip_addr_match_mask(question.addr, each.addr, each.mask);
           });
}

void httpclient_tables::write(xml_io& document, xml_io::index parent) const {
    for (const account& each : accounts_) {
        const xml_io::index element = document.add_tag(parent, "auth");
        document.add_attrib(element, "url", each.url);
        document.add_attrib(element, "user", each.user);
        document.add_attrib(element, "pass", hidden_password);
    }
    for (const network& each : networks_) {
        const xml_io::index element = document.add_tag(parent, "noproxy-network");
        document.add_attrib_ip(element, "addr", each.addr);
        document.add_attrib_ip(element, "mask", each.mask);
    }
    for (const std::string& each : domains_)
        document.add_attrib(document.add_tag(parent, "noproxy-domain"), "name", each);
}

// ---- The form

httpclient_form::httpclient_form(const char* module, const httpclient_tables& shown)
    : module_(module), shown_(shown) {
    for (const auto& each : shown.accounts_)
        stored_passwords_[each.index] = each.password;
}

void httpclient_form::store(const char* variable, int index, const std::string& value) const {
    if (the_vars && index < httpclient_tables::size)
        the_vars->create_text(module_, variable, index, value,
                              str::view(variable) == "PASS" ? vars_type::password
                                                            : vars_type::text);
}

void httpclient_form::remove(int first, int end,
                             std::initializer_list<const char*> variables) const {
    for (int i = first; the_vars && i < std::min(end, httpclient_tables::size); ++i)
        for (const char* variable : variables)
            the_vars->remove(module_, variable, i);
}

void httpclient_form::read(arguments field) {
    const std::string_view name = field[0];
    if (name == "/noproxy-domain-end")
        return remove(domain_, httpclient_tables::size, {"NOPROXY-NAME"});
    if (field.size() < 2)
        return;
    const std::string value = str::url_decode(field[1]);
    if (name == "/url") {
        // Escapes the characters that are decoded when the URL is read.
        const auto is_decoded = [](char c) { return c == '%' || c == '+'; };
        store("URL", account_, str::percent_escape(url_.emplace(value), is_decoded));
    } else if (name == "/user") {
        store("USER", account_, user_.emplace(value));
    } else if (name == "/pass") {
        store_password(value);
    } else if (name == "/next") {
        end_account(value == "0");
    } else if (name == "/noproxy-addr") {
        store_address("NOPROXY-ADDR", value, has_addr_);
    } else if (name == "/noproxy-mask") {
        store_address("NOPROXY-MASK", value, has_mask_);
    } else if (name == "/noproxy-network-next") {
        network_ += has_addr_ && has_mask_;
        has_addr_ = has_mask_ = false;
        if (value == "0")
            remove(network_, httpclient_tables::size, {"NOPROXY-ADDR", "NOPROXY-MASK"});
    } else if (name == "/noproxy-name") {
        store("NOPROXY-NAME", domain_++, value);
    }
}

// A row keeps its password even if it moves up in the store, or if either its URL or its user
// changes. If both differ, the page may be older than the table, and the row another account.
void httpclient_form::store_password(const std::string& value) {
    has_password_ = true;
    if (account_ >= httpclient_tables::size)
        return;
    std::string password = value;
    if (value == hidden_password) {
        const auto& rows = shown_.accounts_;
        auto row = rows.begin() + std::min(form_row_, rows.size());
        const auto same_url = std::ranges::find(rows, url_, &httpclient_tables::account::url);
        if (same_url != rows.end() && (row == rows.end() || row->url != url_))
            row = same_url;
        const bool is_other =
            row == rows.end() || (url_ && user_ && row->url != url_ && row->user != user_);
        password = is_other ? "" : row->password;
        if (stored_passwords_[account_] == password)
            return;
    }
    store("PASS", account_, stored_passwords_[account_].emplace(password));
}

// Incomplete rows of the form delete accounts, and the others close the gaps in the store. Stored
// accounts after the last row stay: a script may send just one row.
void httpclient_form::end_account(bool last) {
    ++form_row_;
    account_ += url_ && user_ && has_password_;
    url_.reset();
    user_.reset();
    has_password_ = false;
    if (!last)
        return;
    int end = static_cast<int>(form_row_);
    if (const size_t shown = std::min(form_row_, shown_.accounts_.size()))
        end = std::max(end, shown_.accounts_[shown - 1].index + 1);
    remove(account_, end, {"URL", "USER", "PASS"});
}

void httpclient_form::store_address(const char* variable, std::string_view value, bool& given) {
    const ip_addr address = str::to_ip(value).address;
    if (ip_addr_is_any(address))
        return;
    store(variable, network_, lib_string("%a", address));
    given = true;
}

} // namespace tarv_os
