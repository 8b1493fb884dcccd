#include "Modules/Terrain/Wind/SpeedTreeWindManager.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

#include <span>

using Constants = SpeedTreeWindConstants;

static FastPropertyName s_WindEnabled("_WindEnabled");

#define WIND_NAMES(suffix)                                                                                             \
    {                                                                                                                  \
        FastPropertyName("_ST_WindVector" suffix), FastPropertyName("_ST_WindGlobal" suffix),                          \
            FastPropertyName("_ST_WindBranch" suffix), FastPropertyName("_ST_WindBranchTwitch" suffix),                \
            FastPropertyName("_ST_WindBranchWhip" suffix), FastPropertyName("_ST_WindBranchAnchor" suffix),            \
            FastPropertyName("_ST_WindBranchAdherences" suffix), FastPropertyName("_ST_WindTurbulences" suffix),       \
            FastPropertyName("_ST_WindLeaf1Ripple" suffix), FastPropertyName("_ST_WindLeaf1Tumble" suffix),            \
            FastPropertyName("_ST_WindLeaf1Twitch" suffix), FastPropertyName("_ST_WindLeaf2Ripple" suffix),            \
            FastPropertyName("_ST_WindLeaf2Tumble" suffix), FastPropertyName("_ST_WindLeaf2Twitch" suffix),            \
            FastPropertyName("_ST_WindFrondRipple" suffix)                                                             \
    }
static FastPropertyName s_Names[2][Constants::kCount] = {WIND_NAMES(""), WIND_NAMES("History")};
#undef WIND_NAMES

namespace
{
std::span<const Constants::Name> GetVectors(WindPropertyLayout layout)
{
    static constexpr Constants::Name kOfBillboards[] = {Constants::kVector, Constants::kGlobal,
                                                        Constants::kBranchAdherences};
    static constexpr Constants::Name kAll[] = {
        Constants::kVector,      Constants::kGlobal,       Constants::kBranch,           Constants::kBranchTwitch,
        Constants::kBranchWhip,  Constants::kBranchAnchor, Constants::kBranchAdherences, Constants::kTurbulences,
        Constants::kLeaf1Ripple, Constants::kLeaf1Tumble,  Constants::kLeaf1Twitch,      Constants::kLeaf2Ripple,
        Constants::kLeaf2Tumble, Constants::kLeaf2Twitch,  Constants::kFrondRipple};
    static_assert(std::size(kAll) == Constants::kCount);
    return layout.isBillboard ? std::span<const Constants::Name>(kOfBillboards)
                              : std::span<const Constants::Name>(kAll);
}

/// Calls the function with a property's name, which vector it is, and whether it is that of the frame before.
template <class Function>
void ForEachVector(WindPropertyLayout layout, Function function)
{
    for (int frame = 0; frame < (layout.hasHistory ? 2 : 1); ++frame)
        for (const Constants::Name name : GetVectors(layout))
            function(s_Names[frame][name], name, frame != 0);
}
} // namespace

void InitWindProperties(ShaderPropertySheet& sheet, WindPropertyLayout layout)
{
    sheet.Clear();
    sheet.Reserve(layout.GetVectorCount() + 1);
    sheet.SetFloat(s_WindEnabled, 0);
    ForEachVector(layout, [&](FastPropertyName property, Constants::Name, bool)
                  { sheet.SetVector(property, Vector4f::kZero); });
    sheet.ComputeHashes();
}

bool HasWindProperties(const ShaderPropertySheet& sheet, WindPropertyLayout layout)
{
    return sheet.HasProperty(s_WindEnabled) && sheet.GetPropertyCount(kShaderPropVector) == layout.GetVectorCount();
}

bool IsWindEnabled(const ShaderPropertySheet* sheet)
{
    const ShaderProperty property = sheet ? sheet->FindProperty(s_WindEnabled, kShaderPropFloat) : ShaderProperty();
    return property && property.GetFloat() == 1;
}

void ClearWindProperties(ShaderPropertySheet& sheet, WindPropertyLayout layout)
{
    if (IsWindEnabled(&sheet))
        InitWindProperties(sheet, layout);
}

void SetWindProperties(ShaderPropertySheet& sheet, WindPropertyLayout layout, const SpeedTreeWind& wind,
                       const SpeedTreeWindTimes& times)
{
    Constants constants[] = {wind.GetConstants(), wind.GetPreviousConstants()};
    for (int i = 0; !layout.isBillboard && i < SpeedTreeWindParameters::kOscillatorCount; ++i)
    {
        constants[0].SetTime(i, times.times[i]);
        constants[1].SetTime(i, times.previousTimes[i]);
    }
    sheet.SetFloat(s_WindEnabled, 1);
    ForEachVector(layout, [&](FastPropertyName property, Constants::Name name, bool isHistory)
                  { sheet.SetVector(property, constants[isHistory].vectors[name]); });
    sheet.ComputeHashes();
}

void CopyWindProperties(ShaderPropertySheet& billboard, WindPropertyLayout layout, const ShaderPropertySheet& mesh)
{
    billboard.SetFloat(s_WindEnabled, IsWindEnabled(&mesh) ? 1 : 0);
    ForEachVector(layout,
                  [&](FastPropertyName property, Constants::Name, bool)
                  {
                      if (const ShaderProperty value = mesh.FindProperty(property, kShaderPropVector))
                          billboard.SetVector(property, value.GetVector());
                  });
    billboard.ComputeHashes();
}

void SetGlobalWindTimes(ShaderPropertySheet& sheet, WindPropertyLayout layout, const SpeedTreeWindTimes& times)
{
    sheet.SetVectorComponent(s_Names[0][Constants::kGlobal], 0, Constants::ReadClock(times.times[0]), Vector4f::kZero);
    if (layout.hasHistory)
        sheet.SetVectorComponent(s_Names[1][Constants::kGlobal], 0, Constants::ReadClock(times.previousTimes[0]),
                                 Vector4f::kZero);
    sheet.ComputeHashes();
}
