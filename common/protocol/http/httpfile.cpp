#include "common/protocol/http/httpfile.h"

#include "common/lib/str.h"

namespace tarv_os {

namespace {

struct httpfile_order {
    int operator()(std::string_view a, std::string_view b) const { return str::casecmp(a, b); }
};

struct httpfile_registry {
    btree<httpfile, &httpfile::name, btree_node, httpfile_order> files;
    std::string dropped;
};

httpfile_registry& httpfiles() {
    static httpfile_registry registry;
    return registry;
}

} // namespace

httpfile::httpfile(const char* name, httpfile_type type, uint16_t flags, std::string_view content)
    : name(name), type(type), flags(flags), content(content) {
    httpfile_registry& registry = httpfiles();
    if (httpfile* older = registry.files.find(name)) {
        registry.files.get(*older);
        registry.dropped = str::copy(name, 31);
    }
    registry.files.put(*this);
}

const httpfile* httpfile::find(std::string_view name) {
    return httpfiles().files.find(name);
}

std::string_view httpfile::dropped() {
    return httpfiles().dropped;
}

packet httpfile::list() {
    packet out("Files:\r\n");
    for (const httpfile& file : httpfiles().files)
        out.put_tail(lib_string("name=%-25s len=%8i type=0x%04x flags=0x%04x\r\n", file.name,
                                file.content.size(), static_cast<uint16_t>(file.type), file.flags));
    if (!dropped().empty())
        out.put_tail(lib_string("dropped=%s \r\n", dropped()));
    return out;
}

} // namespace tarv_os
