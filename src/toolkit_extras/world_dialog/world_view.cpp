/*
 * Shows one world as a row with a name, an id and a background color for its selection state. It
 * only stores and displays what it is given: the owner decides what a click does and which entry
 * is selected.
 */
#include "toolkit_extras/world_dialog/world_view.h"

#include "engine/describe.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/text_label.h"

namespace tessary {

const engine::ClassInfo& ConnectDialogWorldView::Class() {
    using View = ConnectDialogWorldView;
    static const engine::ClassInfo info = engine::Describe<View, Component>("Tessary.Samples.ConnectDialogWorldView")
                                              .Field<&View::selectButton>("selectButton")
                                              .Field<&View::backgroundImage>("backgroundImage")
                                              .Field<&View::nameText>("nameText")
                                              .Field<&View::idText>("idText")
                                              .Field<&View::defaultColor>("defaultColor")
                                              .Field<&View::selectedColor>("selectedColor");
    return info;
}

std::string ConnectDialogWorldView::TruncateName(std::string_view name, size_t maxLength) {
    // Counts characters, not bytes, and cuts only where one begins, so that none is split. With
    // maxLength 3, "abcd" is cut at its fourth character and gives "abc...", while "abc" has no
    // fourth and stays whole.
    for (size_t i = 0, characters = 0; i < name.size(); ++i)
        if (BeginsCharacter(name[i]) && characters++ == maxLength) return std::string(name.substr(0, i)) + "...";
    return std::string(name);
}

void ConnectDialogWorldView::SetWorldData(tessary::WorldData world) {
    world_ = std::move(world);
    // A world without a name shows its general text form instead, which is not shortened.
    nameText->text = world_.Name.empty() ? world_.ToString() : TruncateName(world_.Name, LongestName);
    idText->text = ToText(world_.WorldId);
}

void ConnectDialogWorldView::SetSelected(bool isSelected) {
    isSelected_ = isSelected;
    // The color is read now, so a later change of either color field shows only after the next
    // call.
    backgroundImage->color = isSelected ? selectedColor : defaultColor;
}

void ConnectDialogWorldView::SetOnClick(std::function<void()> action) {
    // Emptying the event also removes listeners that were not added through this method.
    selectButton->onClicked = {};
    onClick_ = selectButton->onClicked.Subscribe(std::move(action));
}

}  // namespace tessary
