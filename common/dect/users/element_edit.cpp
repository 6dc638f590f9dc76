#include "common/dect/users/element_edit.h"

#include "common/lib/document/xml_body.h"

namespace tarv_os {

std::string edit_element(std::string_view element, const char* name, const attribute_edits& edits) {
    const xml_body_reader before(xml_io::unlimited_nodes(), element);
    const xml_body_element stored = before.root(name);
    xml_body_writer after(xml_declaration::none, name);

    std::vector<std::pair<const char*, const char*>> kept;
    if (stored)
        kept = stored.attributes();
    const auto is_kept = [&](std::string_view attribute) {
        return std::ranges::any_of(kept, [&](const auto& each) { return each.first == attribute; });
    };
    for (const auto& [attribute, value] : kept) {
        const auto edit = std::ranges::find(edits, std::string_view(attribute),
                                            [](const auto& each) { return each.first; });
        if (edit == edits.end())
            after.root().attribute(attribute, value);
        else
            after.root().attribute(edit->first, edit->second);
    }
    for (const auto& [attribute, value] : edits)
        if (!is_kept(attribute))
            after.root().attribute(attribute, value);
    for (const xml_body_element& child : stored.children())
        after.root().add_xml(child.source());
    return after.str();
}

} // namespace tarv_os
