#pragma once

#include <functional>

#include "cloud/services/endpoint_records.h"
#include "engine/component.h"
#include "foundation/vectors.h"

namespace tessary {

namespace engine {
class Button;
struct Image;
struct TextLabel;
}  // namespace engine

/// One entry in the list of the world dialog. ListView creates the entries by copying a template.
class ConnectDialogWorldView final : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    static constexpr size_t LongestName = 30;

    /// Returns the name. If it has more than maxLength characters, cuts it there and appends "...".
    static std::string TruncateName(std::string_view name, size_t maxLength);

    const tessary::WorldData& WorldData() const { return world_; }
    void SetWorldData(tessary::WorldData world);
    bool IsSelected() const { return isSelected_; }
    void SetSelected(bool isSelected);
    /// Replaces all listeners of the select button.
    void SetOnClick(std::function<void()> action);

    engine::Ref<engine::Button> selectButton;
    engine::Ref<engine::Image> backgroundImage;
    engine::Ref<engine::TextLabel> nameText, idText;
    Color defaultColor{243 / 255.0f, 247 / 255.0f, 250 / 255.0f, 1};
    Color selectedColor{122 / 255.0f, 184 / 255.0f, 240 / 255.0f, 1};

private:
    tessary::WorldData world_;
    bool isSelected_ = false;
    Subscription onClick_;
};

}  // namespace tessary
