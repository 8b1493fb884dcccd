#pragma once

#include "Runtime/Export/InternalCalls.h"

/// Binds a property of a WithSettings2D class to a field of its settings.
///
///     BindSetting2D<AreaEffector2D, &AreaSettings2D::drag>("QuarnEngine.AreaEffector2D", "drag");
///
/// With `kUse`, scripts that set it switch it on, too.
template <class T, auto kField, auto... kUse>
void BindSetting2D(const char* className, const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<typename T::Settings>().*kField)>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>;
    BindProperty<[](T& self) { return self.GetSettings().*kField; },
                 [](T& self, Argument value)
                 {
                     auto settings = self.GetSettings();
                     settings.*kField = value;
                     ((settings.*kUse = true), ...);
                     self.SetSettings(settings);
                 }>(className, name);
}
