// Where those who chat can also meet: an audio conference, and a meeting at a provider of
// application sharing.
#pragma once

#include "common/pbx/client/chat/client_audioconf.h"

namespace tarv_os {

class appshare_meeting;
class pbx_client_im_meeting;

// Belongs to its chat.
class chat_places {
public:
    class listener {
    public:
        virtual void invite_all(std::string_view url) const = 0; // but the user
        virtual void show_text(std::string_view sender, std::string_view text,
                               const char* direction) const = 0; // to him

    protected:
        ~listener() = default;
    };

    chat_places(pbx_client_session& session, uint32_t chat, const listener& to)
        : session_(session), chat_(chat), to_(to), conference_(session, *this) {}

    void open_conference(const std::string& hw, size_t seats);
    void meet();
    std::vector<std::string> urls() const; // for one who joins the chat
    void close();

    // ---- What the two tell

    void conference_connected(const party_number& number);
    void meeting_created();
    void meeting_failed(const text& error);

private:
    const appshare_meeting* meeting_urls() const; // null unless it has both
    void report() const;
    void remove_meeting();

    pbx_client_session& session_;
    const uint32_t chat_;
    const listener& to_;
    client_audioconf conference_;
    std::string conference_url_;
    pbx_client_im_meeting* meeting_ = nullptr; // until it is removed
};

} // namespace tarv_os
