/*
 * Binds the script calls of gradients to the native Gradient, along with one that parses an HTML
 * colour. Script input is checked before it gets there: key arrays that are null or too long are
 * logged as errors and leave the gradient as it was. Getters copy the keys into a local buffer and
 * from there into a script array. Init makes the native object that the other gradient calls work
 * on, until Cleanup deletes it.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#include <cmath>

namespace
{
using Receiver = NativeReceiver<Gradient>;

/// `isMissing` and `isTooMany` are the errors, the second one with two numbers.
bool AreValid(const void* keys, size_t count, const char* isMissing, const char* isTooMany)
{
    // At most one error is logged. Eight keys pass, while nine give "Max number of color keys is 8
    // (given 9)". Short arrays pass too, as Gradient itself brings them up to two keys.
    if (!keys)
        LogError("%s", isMissing);
    else if (count > Gradient::kMaxKeys)
        LogError(isTooMany, Gradient::kMaxKeys, int(count));
    else
        return true;
    return false;
}
bool AreValid(std::span<const GradientColorKey> keys)
{
    return AreValid(keys.data(), keys.size(), "SetKeys: Invalid input ColorKey array",
                    "Max number of color keys is %d (given %d)");
}
bool AreValid(std::span<const GradientAlphaKey> keys)
{
    return AreValid(keys.data(), keys.size(), "SetKeys: Invalid input AlphaKey array",
                    "Max number of alpha keys is %d (given %d)");
}

ColorRGBAf Evaluate(Receiver self, float time)
{
    // Only NaN stops here and gives a clear colour; infinite times go on to the gradient.
    if (std::isnan(time))
    {
        LogError("Evaluate: time parameter is not a valid number");
        return ColorRGBAf::kClear;
    }
    return self->Evaluate(time);
}

/// The keys as a script's array.
template <class Key>
ScriptingArrayPtr GetKeys(const Gradient& gradient, int count, Key (Gradient::*getKey)(int) const,
                          ScriptingClassPtr keyClass)
{
    // `count` must not exceed the size of this buffer. Both callers pass the gradient's own key
    // counts.
    Key keys[Gradient::kMaxKeys];
    for (int i = 0; i < count; ++i)
        keys[i] = (gradient.*getKey)(i);
    return StructArrayToScripting(keys, count, keyClass);
}

ScriptingArrayPtr GetColorKeys(Receiver self)
{
    return GetKeys(*self, self->GetColorKeyCount(), &Gradient::GetColorKey, GetCoreScriptingClasses().GradientColorKey);
}

void SetColorKeys(Receiver self, std::span<const GradientColorKey> keys)
{
    if (AreValid(keys))
        self->SetColorKeys(keys.data(), keys.size());
}

ScriptingArrayPtr GetAlphaKeys(Receiver self)
{
    return GetKeys(*self, self->GetAlphaKeyCount(), &Gradient::GetAlphaKey, GetCoreScriptingClasses().GradientAlphaKey);
}

void SetAlphaKeys(Receiver self, std::span<const GradientAlphaKey> keys)
{
    if (AreValid(keys))
        self->SetAlphaKeys(keys.data(), keys.size());
}

void SetKeys(Receiver self, std::span<const GradientColorKey> colors, std::span<const GradientAlphaKey> alphas)
{
    // Both arrays are checked before either is stored, so a bad alpha array can't leave new
    // colours with old alphas. If the colours fail, the alphas are not looked at.
    if (AreValid(colors) && AreValid(alphas))
        self->SetKeys(colors.data(), colors.size(), alphas.data(), alphas.size());
}

const CoreInternalCalls s_Calls(
    []
    {
        // Cleanup must pass the same label as this allocation.
        BindInternalCall("QuarnEngine.Gradient::Init", [] { return NewWithLabel<Gradient>(kMemAnimation); });
        BindInternalCall("QuarnEngine.Gradient::Cleanup",
                         [](Receiver self) { DeleteWithLabel(self.native, kMemAnimation); });
        // An object equals itself without a look at its keys. `other` may be null, which counts as
        // unequal, so that test has to come before `*other`.
        BindInternalCall("QuarnEngine.Gradient::Internal_Equals", [](Receiver self, const Gradient* other)
                         { return self.native == other || (other && *self == *other); });
        BindInternalCall<&Evaluate>("QuarnEngine.Gradient::Evaluate_Injected");

        BindInternalCall<&GetColorKeys>("QuarnEngine.Gradient::get_colorKeys");
        BindInternalCall<&SetColorKeys>("QuarnEngine.Gradient::set_colorKeys");
        BindInternalCall<&GetAlphaKeys>("QuarnEngine.Gradient::get_alphaKeys");
        BindInternalCall<&SetAlphaKeys>("QuarnEngine.Gradient::set_alphaKeys");
        BindInternalCall<&SetKeys>("QuarnEngine.Gradient::SetKeys");

        BindInternalCall("QuarnEngine.Gradient::get_mode", [](Receiver self) { return int32_t(self->GetMode()); });
        BindInternalCall("QuarnEngine.Gradient::set_mode",
                         [](Receiver self, int32_t mode) { self->SetMode(Gradient::Mode(mode)); });
        BindInternalCall("QuarnEngine.Gradient::get_colorSpace",
                         [](Receiver self) { return int32_t(self->GetColorSpace()); });
        BindInternalCall("QuarnEngine.Gradient::set_colorSpace",
                         [](Receiver self, int32_t colorSpace) { self->SetColorSpace(colorSpace); });

        BindInternalCall("QuarnEngine.ColorUtility::DoTryParseHtmlColor",
                         [](const core::string& text, ColorRGBA32& color) { return ParseHtmlColor(text, color); });
    });
} // namespace
