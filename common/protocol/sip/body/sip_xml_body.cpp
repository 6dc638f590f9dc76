#include "common/protocol/sip/body/sip_xml_body.h"

namespace tarv_os {

text sip_body_uri(document_text uri) {
    constexpr size_t max_uri = 255;
    if (uri.is_none())
        return {};
    std::string_view bare = uri.view();
    if (bare.starts_with('<'))
        bare = bare.substr(0, bare.find('>')).substr(1);
    return str::copy_utf8(bare, max_uri);
}

} // namespace tarv_os
