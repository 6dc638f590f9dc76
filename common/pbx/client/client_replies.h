// Checks the signed and numbered requests of a client, and signs the answers.
#pragma once

#include "common/lib/document/xml_body.h"

namespace tarv_os {

class pbx_client_request;
struct client_signature;

class client_replies {
public:
    explicit client_replies(const client_signature& signature) : signature_(signature) {}

    void start(uint32_t number) { number_ = number; }
    // The digest covers the message's name and `words`.
    bool accepts(const pbx_client_request& request, std::string_view words = {}) const;
    std::string key() const; // key that encrypts secrets in the next request

    packet sign(xml_body_writer& answer, std::string_view words);
    packet make(const char* element); // creates an answer that contains only the session's id

private:
    const client_signature& signature_;
    uint32_t number_ = 0; // expected in the next request, and used in its answer
};

} // namespace tarv_os
