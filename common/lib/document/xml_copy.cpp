#include "common/lib/document/xml.h"

#include <cstring>

namespace tarv_os {

// ---- Copying between documents

void xml_io::copy_path(index element, xml_io& target, index target_parent) const {
    char* area = nullptr;
    copy_path(element, target, target_parent, area);
}

void xml_io::copy_children(index element, xml_io& target, index target_parent) const {
    char* area = nullptr;
    copy_nodes(element, target, target_parent, area);
}

// Copies the texts into the target's buffer, as if the target had read them itself. They fit,
// because they are never longer than the XML text from which they were read.
void xml_io::copy_subtree(index parent, index element, xml_io& target) const {
    target.reset();
    char* area = target.buffer_;
    copy_path(parent, target, none, area);
    const index under = target.current_;
    while (target.current_ != none && target.closed(target.current_))
        target.current_ = target.parent(target.current_);
    if (element != none)
        copy_nodes(element, target, under, area);
    if (encoding_)
        target.encoding_ = target.keep(encoding_);
    target.state_ = state_;
    target.resume_ = area;
    target.end_ = std::copy(resume_, end_, area);
    *target.end_ = 0;
}

// Texts are copied to `area` or, if it is null, to the target's own storage.
xml_io::index xml_io::copy_node(index from, xml_io& target, index under, char*& area) const {
    node copy = nodes_[from];
    copy.refers_to = 0;
    if (copy.type == node_type::packet) {
        copy.length = static_cast<uint32_t>(target.packets_.size());
        target.packets_.push_back(packets_[nodes_[from].length]);
    } else if (area) {
        copy.text = area;
        area = std::copy_n(nodes_[from].text, copy.length, area);
        *area++ = 0;
    } else {
        copy.text = target.keep(view(from));
    }
    return target.nodes_.add(under, copy);
}

void xml_io::copy_path(index element, xml_io& target, index target_parent, char*& area) const {
    std::vector<index> path;
    for (; element != none; element = parent(element))
        path.push_back(element);
    target.current_ = target_parent;
    for (; !path.empty(); path.pop_back())
        target.current_ = copy_node(path.back(), target, target.current_, area);
}

void xml_io::copy_nodes(index element, xml_io& target, index target_parent, char*& area) const {
    const index end = nodes_.end(element);
    const int distance = target.node_count() - element; // the nodes keep their relative positions
    for (index i = element; i < end; ++i)
        if (copy_node(i, target, i == element ? target_parent : parent(i) + distance, area) == none)
            return;
    if (current_ >= element && current_ < end)
        target.current_ = current_ + distance;
}

// ---- Saving: the texts of all nodes, then the unread text

struct xml_io::saved_reader {
    state expects;
    index current;
    uint32_t encoding_length;
};

template <class T>
static std::string_view bytes_of(const T& value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

void xml_io::save_packets(packet& table, packet& text) const {
    const std::string_view encoding = encoding_ ? encoding_ : "";
    table = text = {};
    packet_writer to_table(table), to_text(text);
    to_table.put(bytes_of(saved_reader{state_, current_, static_cast<uint32_t>(encoding.size())}));
    to_table.put(encoding);
    for (index i = 0; i < nodes_.size(); ++i) {
        node n = nodes_[i];
        to_text.put(view(i));
        to_text.put({"", 1});
        n.text = nullptr;
        to_table.put(bytes_of(n));
    }
    to_text.put({resume_, end_});
}

void xml_io::load_packets(packet table, packet text) {
    saved_reader saved;
    if (!text || table.get_head(&saved, sizeof saved) != sizeof saved)
        return;
    reset();
    state_ = saved.expects;
    current_ = saved.current;
    if (saved.encoding_length) {
        char* encoding = texts_.allocate(saved.encoding_length + 1);
        encoding[table.get_head(encoding, saved.encoding_length)] = 0;
        encoding_ = encoding;
    }
    end_ = buffer_ + text.get_head(buffer_, text.length());
    *end_ = 0;
    for (node n; table.get_head(&n, sizeof n) == sizeof n;) {
        n.text = resume_;
        resume_ += n.length + 1;
        nodes_.add(n.parent, n);
    }
}

} // namespace tarv_os
