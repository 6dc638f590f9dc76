// The forms for routes. Routes are stored in lines with fixed ids, so inserting or deleting a route
// moves all routes after it to the next or previous line.
#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/relay/admin/relay_forms.h"
#include "common/relay/admin/relay_xml.h"

namespace tarv_os {

static packet routes_done() {
    return packet(R"(<routes state="ok"/>)");
}

static packet too_many_routes() {
    return packet(R"(<error text="Too many Routes"/>)");
}

static uint16_t map_id_of(const form_fields& fields) {
    return static_cast<uint16_t>(str::to_unsigned(fields["map"]));
}

// Makes a value safe for the text of a map, by cutting it at a field separator.
static std::string map_part(const std::string& value) {
    const std::string word = str::value_word(value);
    return word.substr(0, word.find_first_of(",;"));
}

packet relay_forms::submit_route(const form& sent) {
    if (str::args_value(sent.words, "/ins"))
        return insert_template(sent);
    if (sent.is("Delete"))
        return delete_map(sent);
    return sent.is("OK") || sent.is("Apply") || !sent.fields.find("save") ? edit_map(sent)
                                                                          : routes_done();
}

// ---- Lines

std::string relay_forms::route_line(const id8& id, const std::string& text) const {
    return lib_string("change %s %I %s", gk_.owner()->instance_name(), id, text);
}

// Returns lines for the routes that the relay itself has created. They must be stored before a form
// can move them.
relay_forms::route_lines relay_forms::unsaved_routes() {
    route_lines lines;
    if (routes_.take_unsaved())
        for (const auto& route : routes_.routes())
            if (route->id != id8())
                lines.push_back(route_line(route->id, routes_.write_route(*route)));
    return lines;
}

packet relay_forms::change_routes(const form& sent, route_lines lines, change made) {
    answer_previous(sent.requester);
    changed_ = made;
    changed_.of_route = true;
    writer_.write(gk_, &sent.requester, lines);
    return {};
}

packet relay_forms::changed_route_xml() const {
    if (!changed_.shown || routes_.routes().empty())
        return routes_done();
    packet answer(R"(<routes state="apply">)");
    answer.join(maps_xml(routes_, interfaces_, changed_.id, changed_.map));
    answer.join(interfaces_xml(interfaces_, registrar_, {}));
    answer.put_tail("</routes>");
    return answer;
}

// ---- Inserting

packet relay_forms::insert_template(const form& sent) const {
    const std::string insert = sent.fields["ins"];
    const bool of_map = insert == "next-map" || insert == "prev-map";
    if (!of_map && routes_.routes().size() >= gk_route_table::max_routes)
        return too_many_routes();
    if (!str::args_value(sent.words, "/rt") || !str::args_value(sent.words, "/map"))
        return routes_done();
    const gk_to* route = routes_.find(str::to_id8(sent.fields["rt"]));
    const gk_map* map = route ? route->find_map(map_id_of(sent.fields)) : nullptr;

    xml_io xml;
    const auto top = xml.add_tag(xml_io::none, "routes");
    xml.add_attrib(top, "insert", insert);
    xml.add_packet(top, interfaces_xml(interfaces_, registrar_, {}));
    const auto route_element = xml.add_tag(top, "route");
    if (route && route->reg != id8() && insert != "prev-rt" && insert != "next-rt")
        xml.add_attrib_id8(route_element, "reg", route->reg);
    xml.add_attrib(route_element, "id", sent.fields["rt"]);
    const auto map_element = xml.add_tag(route_element, "map");
    xml.add_attrib(map_element, "id", sent.fields["map"]);
    if (of_map && map)
        xml.add_attrib(map_element, "dst", map->dst.text());
    if (of_map && route)
        add_route_sources(xml, route_element, interfaces_, route->sources, false);
    return xml.encode();
}

// Returns the texts of `first` and all routes after it.
static std::vector<std::string> texts_from(const gk_route_table& table, const gk_to* first) {
    std::vector<std::string> texts;
    for (const auto& route : table.routes())
        if (route.get() == first || !texts.empty())
            texts.push_back(table.write_route(*route));
    return texts;
}

packet relay_forms::insert_route(const form& sent, const gk_to* beside, const std::string& text) {
    const std::vector<id8>& ids = routes_.line_ids();
    const size_t first = beside ? std::ranges::find(ids, beside->id) - ids.begin() : 0;
    if (beside && first == ids.size())
        return routes_done();
    std::vector<std::string> texts = texts_from(routes_, beside);
    const size_t own = beside && sent.fields["insert"] != "prev-rt" ? 1 : 0;
    texts.insert(texts.begin() + static_cast<ptrdiff_t>(own), text);
    if (first + texts.size() > ids.size())
        return too_many_routes();
    route_lines lines = unsaved_routes();
    for (size_t i = 0; i < texts.size(); ++i)
        lines.push_back(route_line(ids[first + i], texts[i]));
    return change_routes(sent, std::move(lines),
                         {.shown = sent.is("Apply"), .id = ids[first + own]});
}

// ---- Deleting

packet relay_forms::delete_map(const form& sent) {
    const gk_to* route =
        sent.fields.find("rt") ? routes_.find(str::to_id8(sent.fields["rt"])) : nullptr;
    if (!route || !sent.fields.find("map"))
        return routes_done();
    const uint16_t map = map_id_of(sent.fields);
    // Maps move up when others are deleted, so the id on an old page may now be another map's.
    const gk_map* const named = route->find_map(map);
    const std::string* const in = sent.fields.find("in");
    if (named ? in && *in != named->in_text() : route->maps.size() == 1)
        return routes_done();
    if (route->maps.size() < 2)
        return delete_route(sent, *route);
    return change_routes(sent,
                         {route_line(route->id, routes_.write_route(*route, 0, map_edit{map, ""}))},
                         {.shown = true, .id = route->id, .map = map});
}

// Routes are stored in order, one in each line. So the routes after the deleted one move up.
packet relay_forms::delete_route(const form& sent, const gk_to& route) {
    const std::vector<id8>& ids = routes_.line_ids();
    const size_t first = std::ranges::find(ids, route.id) - ids.begin();
    if (first == ids.size())
        return routes_done();
    std::vector<std::string> texts = texts_from(routes_, &route);
    texts.erase(texts.begin());
    if (first + texts.size() > ids.size())
        return too_many_routes();
    route_lines lines = unsaved_routes();
    for (size_t i = 0; i < texts.size() || first + i < routes_.lines_in_use(); ++i)
        lines.push_back(route_line(ids[first + i], i < texts.size() ? texts[i] : ""));
    return change_routes(sent, std::move(lines), {.id = route.id});
}

// ---- Editing

static std::string map_text_of(const form_fields& fields, const std::string& flags,
                               const std::string& cgpn_maps) {
    const bool counts = fields.find("counter") && fields.find("count");
    const bool has_cause = str::equal_nocase(fields["dst"], "DISC") && fields.find("cau");
    const std::string wait = fields["dial-to"] == "4000" ? "" : fields["dial-to"];
    const std::string counter =
        counts ? str::copy_utf8(fields["counter"], gk_map::max_counter_name) : "";
    return lib_string("%.32s->%.32s:%128E:%128E,,%s,%128E,%s%s%s,%s,%E,%s,%s",
                      map_part(fields["in"]), map_part(fields["out"]), fields["name"],
                      fields["uui"], cgpn_maps, fields["text"], map_part(fields["dst"]),
                      has_cause ? ":" : "", has_cause ? map_part(fields["cau"]) : "", flags,
                      counter, counts ? map_part(fields["count"]) : "", map_part(wait));
}

// Besides a map's fields, the form has a checkbox for each flag and for each source of calls.
relay_forms::map_boxes relay_forms::checked_boxes(arguments words) const {
    static constexpr const char* other_fields[] = {"save",    "insert", "rt",   "map",    "text",
                                                   "in",      "out",    "name", "uui",    "dst",
                                                   "counter", "count",  "cau",  "dial-to"};
    map_boxes checked;
    for (size_t at = 0; const auto field = str::args_next(words, at, other_fields);) {
        const std::string_view name = field->first + 1;
        if (field->keyword >= 0 || !field->value)
            continue;
        if (name.size() == 1 && str::is_one_of(name[0], "fmwnvixbhedlp"))
            checked.flags += name;
        else if (const gk_interface* source = interfaces_.find(str::to_id8(name)))
            checked.sources |= source->slot_bit();
    }
    return checked;
}

packet relay_forms::edit_map(const form& sent) {
    const form_fields& fields = sent.fields;
    const map_boxes checked = checked_boxes(sent.words);
    const gk_to* route = fields.find("rt") ? routes_.find(str::to_id8(fields["rt"])) : nullptr;
    // Without a route, the form must be that of the first one.
    const bool is_possible =
        route ? fields.find("map") && !writer_.busy() : routes_.routes().empty();
    if (!is_possible || !checked.sources || map_part(fields["dst"]).empty())
        return routes_done();

    const std::string insert = fields["insert"];
    const bool before = insert == "prev-map", after = insert == "next-map";
    const uint16_t id = map_id_of(fields);
    const gk_map* old = route && insert.empty() ? route->find_map(id) : nullptr;
    map_edit edit{id, map_text_of(fields, checked.flags, old ? old->cgpn_maps_text() : "")};
    if (!route || (!insert.empty() && !before && !after))
        return insert_route(sent, route, routes_.write_route({}, checked.sources, edit));
    if (before)
        edit.where = map_edit::place::before;
    if (after)
        edit.where = map_edit::place::after;
    route_lines lines = unsaved_routes();
    lines.push_back(route_line(route->id, routes_.write_route(*route, checked.sources, edit)));
    return change_routes(sent, std::move(lines),
                         {.shown = sent.is("Apply"),
                          .id = route->id,
                          .map = static_cast<uint16_t>(after ? id + 1 : id)});
}

// Each row of the form ends with the field "cgpn".
static std::string cgpn_maps_of_form(arguments words) {
    static constexpr const char* fields[] = {"in",         "name",      "out",
                                             "restricted", "screening", "cgpn"};
    constexpr int end_of_row = 5;
    std::array<std::string, end_of_row> row;
    std::string maps;
    for (size_t at = 0;
         const auto field = str::args_next(words, at, fields, str::args_form::url_decoded);) {
        if (field->keyword < 0 || !field->value)
            continue;
        if (field->keyword < end_of_row) {
            row[field->keyword] = *field->value;
        } else if (row != decltype(row)()) {
            const auto [in, name, out, restricted, screening] = std::exchange(row, {});
            maps += lib_string("%s%s%s:%s->%s%s%s", maps.empty() ? "" : ";",
                               restricted == "clr" ? "R" : "", map_part(in),
                               gk_map::cgpn_name_text(ucs2_text::from_utf8(name)),
                               restricted == "set" ? "R" : "", map_part(out), map_part(screening));
        }
    }
    return maps;
}

packet relay_forms::submit_cgpn(const form& sent) {
    const gk_to* route =
        sent.fields.find("rt") ? routes_.find(str::to_id8(sent.fields["rt"])) : nullptr;
    if ((!sent.is("OK") && !sent.is("Apply")) || !route || !sent.fields.find("map"))
        return routes_done();
    const map_edit edit{.id = map_id_of(sent.fields), .cgpn_maps = cgpn_maps_of_form(sent.words)};
    route_lines lines = unsaved_routes();
    lines.push_back(route_line(route->id, routes_.write_route(*route, 0, edit)));
    return change_routes(sent, std::move(lines),
                         {.shown = sent.is("Apply"), .id = route->id, .map = edit.id});
}

} // namespace tarv_os
