#pragma once

#include <functional>
#include <stop_token>
#include <vector>

#include "engine/object.h"

namespace tessary {

class ConnectDialogWorldView;
struct WorldData;

/// Contains the entries of the world dialog and tracks which one is selected. The dialog owns it.
class ListView {
public:
    using View = engine::Ref<ConnectDialogWorldView>;

    ListView(View entryTemplate, std::function<void(const View& selection)> onSelectionChange);
    ListView(const ListView&) = delete;
    ~ListView() { gone_.request_stop(); }

    /// Replaces all entries, and sorts them by name and id. The selected world stays selected if it is still listed.
    void SetSource(std::vector<WorldData> worlds);
    void Clear();
    /// Creates an entry as a copy of the template, next to it. A click selects the entry. Does not add it to the views.
    View MakeViewItem(const WorldData& world, bool isSelected = false);

    const View& Selection() const { return selection_; }
    void SetSelection(const View& selection);
    const std::vector<View>& Views() const { return views_; }

private:
    View template_;
    std::function<void(const View&)> onSelectionChange_;
    std::vector<View> views_;
    View selection_;
    uint64_t lastSelectedId_ = 0;
    std::stop_source gone_;  ///< entries may outlive the list
};

}  // namespace tessary
