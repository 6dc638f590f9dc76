// The credentials of the HTTP client, and the servers that it reaches without a proxy. They are
// stored as variables under the name of its module.
#pragma once

#include "common/lib/document/xml.h"
#include "common/protocol/httpclient/httpclient.h"

#include <optional>

namespace tarv_os {

class httpclient_tables {
public:
    static constexpr int size = 10; // number of entries in each table

    explicit httpclient_tables(const char* module); // loads the tables

    void fill_credentials(httpclient_event_get_config& question) const;
    bool bypass_proxy(const httpclient_event_get_config& question) const;
    // Writes the tables without the passwords.
    void write(xml_io& document, xml_io::index parent) const;

private:
    friend class httpclient_form;
    struct account {
        std::string url; // prefix of the URLs that it applies to
        std::string user, password;
        int index; // index of the entry in the store
        bool is_for(std::string_view wanted) const;
    };
    struct network {
        ip_addr addr, mask;
    };

    std::vector<account> accounts_;
    std::vector<network> networks_;
    std::vector<std::string> domains_;
};

// Writes the rows of a submitted form into the store.
class httpclient_form {
public:
    // `shown` are the tables that the form has displayed.
    httpclient_form(const char* module, const httpclient_tables& shown);
    void read(arguments field);

private:
    void store_password(const std::string& value);
    void end_account(bool last);
    void store_address(const char* variable, std::string_view value, bool& given);
    void store(const char* variable, int index, const std::string& value) const;
    void remove(int first, int end, std::initializer_list<const char*> variables) const;

    const char* const module_;
    const httpclient_tables& shown_;
    std::optional<std::string> stored_passwords_[httpclient_tables::size];

    size_t form_row_ = 0;
    int account_ = 0, network_ = 0, domain_ = 0; // next free index of each table
    std::optional<std::string> url_;             // URL of the row being read
    std::optional<std::string> user_;
    bool has_password_ = false, has_addr_ = false, has_mask_ = false;
};

} // namespace tarv_os
