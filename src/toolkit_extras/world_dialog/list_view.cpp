/*
 * Turns a list of worlds into entries copied from a template, and keeps at most one of them
 * selected. Clicks, SetSource and Clear all change the selection through SetSelection, which
 * informs the owner and then recolors the entries. The selection survives a rebuild by world id,
 * since the entries themselves are replaced.
 */
#include "toolkit_extras/world_dialog/list_view.h"

#include "engine/engine.h"
#include "toolkit_extras/world_dialog/world_view.h"

namespace tessary {

ListView::ListView(View entryTemplate, std::function<void(const View&)> onSelectionChange)
    : template_(entryTemplate), onSelectionChange_(std::move(onSelectionChange)) {
    views_.reserve(50);
}

void ListView::SetSource(std::vector<WorldData> worlds) {
    // Clear also resets lastSelectedId_, so the id is saved first.
    const uint64_t selectedId = lastSelectedId_;
    Clear();
    std::ranges::sort(worlds, {}, [](const WorldData& world) { return std::tie(world.Name, world.WorldId); });
    for (const WorldData& world : worlds) {
        views_.push_back(MakeViewItem(world));
        if (world.WorldId == selectedId) SetSelection(views_.back());
    }
}

void ListView::Clear() {
    SetSelection({});
    for (const View& view : views_) {
        if (!view) continue;
        view->GetObject().SetActive(false);  // otherwise it would be shown above the new ones for a frame
        engine::Destroy(view->GetObject());
    }
    views_.clear();
}

ListView::View ListView::MakeViewItem(const WorldData& world, bool isSelected) {
    engine::SceneObject& object = Instantiate(template_->GetObject(), {.parent = template_->GetTransform().Parent()});
    const View view = object.Get<ConnectDialogWorldView>();
    view->SetWorldData(world);
    view->SetSelected(isSelected);
    // The token is a copy that stays valid without the list, so it is tested before this is used.
    view->SetOnClick([this, view, gone = gone_.get_token()] {
        if (!gone.stop_requested()) SetSelection(view);
    });
    object.SetActive(true);
    return view;
}

void ListView::SetSelection(const View& selection) {
    if (selection == selection_) return;
    // Stored before the callback runs, because the callback may read Selection().
    selection_ = selection;
    lastSelectedId_ = selection_ ? selection_->WorldData().WorldId : 0;
    if (onSelectionChange_) onSelectionChange_(selection_);
    for (const View& view : views_)
        if (view) view->SetSelected(view == selection_);
}

}  // namespace tessary
