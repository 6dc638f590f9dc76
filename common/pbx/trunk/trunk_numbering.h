// Converts between the public numbers of a line and the extensions of the PBX.
#pragma once

#include "common/voip/party.h"

namespace tarv_os {

struct trunk_numbering {
    std::string country;
    std::string area;
    std::string subscriber;
    std::string ntl;           // the prefix of national calls
    std::string intl;          // the prefix of international calls
    std::string public_prefix; // prefix that the line expects before a public number

    std::string national_number() const { return ntl + area + subscriber; }
    std::string international_number() const { return intl + country + area + subscriber; }

    // `access` is the prefix that extensions dial for the line.
    party_number public_from_line(party_number number, std::string_view access) const;
    party_number public_to_line(party_number number, std::string_view access) const;
    // A number that isn't an extension is returned in international form.
    party_number extension_from_line(party_number number) const;
    party_number extension_to_line(party_number number) const;
};

} // namespace tarv_os
