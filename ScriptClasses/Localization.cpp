/*
 * Registers LocalizationAsset under its engine name, in the localization module's assembly.
 */
#include "ScriptClasses/Localization.h"

namespace QuarnEngine
{

static const auto s_LocalizationAsset =
    Class<LocalizationAsset, Object>("QuarnEngine.LocalizationAsset", "QuarnEngine.LocalizationModule.dll");

} // namespace QuarnEngine
