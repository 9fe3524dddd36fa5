/*
 * Describes conversations to the engine and checks the links between their lines. Lines refer to
 * each other by name, so a misspelt link is reported here rather than in the middle of a talk.
 */
#include "packages/dialogue/conversation.h"

#include <algorithm>

#include "engine/describe.h"
#include "engine_extras/screen/sprite.h"

namespace tessary::engine {

const ClassInfo& Response::Class() {
    static const ClassInfo info = Describe<Response>("OrvelEngine.Response")
                                      .Field<&Response::text>("text")
                                      .Field<&Response::condition>("condition")
                                      .Field<&Response::script>("script")
                                      .Field<&Response::next>("next");
    return info;
}

const ClassInfo& Line::Class() {
    static const ClassInfo info = Describe<Line>("OrvelEngine.Line")
                                      .Field<&Line::name>("name")
                                      .Field<&Line::text>("text")
                                      .Field<&Line::condition>("condition")
                                      .Field<&Line::script>("script")
                                      .Field<&Line::sequence>("sequence")
                                      .Field<&Line::responses>("responses")
                                      .Field<&Line::next>("next");
    return info;
}

const ClassInfo& Conversation::Class() {
    static const ClassInfo info = Describe<Conversation, Asset>("OrvelEngine.Conversation")
                                      .Field<&Conversation::speaker>("speaker")
                                      .Field<&Conversation::portrait>("portrait")
                                      .Field<&Conversation::lines>("lines");
    return info;
}

void Conversation::OnAfterDeserialize() {
    const auto check = [this](const std::string& next) {
        // An empty name passes, because it ends the conversation. Several lines may share a name,
        // so one match or more is enough.
        if (!next.empty() && std::ranges::count(lines, next, &Line::name) == 0)
            throw ContentException(Format("There is no line \"{0}\"", next));
    };
    // Nothing links to the first line, so it is checked by itself. A conversation without lines
    // therefore throws.
    check("start");
    for (const Line& line : lines) {
        check(line.next);
        // With the lines "start" and "shop", a response that leads to "shpo" throws. The first
        // broken link ends the check, so further ones show up only after it is mended.
        for (const Response& response : line.responses) check(response.next);
    }
}

}  // namespace tessary::engine
