#include "GameData/Wind.h"

namespace GameData
{

StoredObject WindZone()
{
    return {.classID = 182,
            .className = "WindZone",
            .fields = {Int("m_Mode", 0), Float("m_Radius", 20), Float("m_WindMain", 1), Float("m_WindTurbulence", 1),
                       Float("m_WindPulseMagnitude", 0.5F), Float("m_WindPulseFrequency", 0.01F)}};
}

StoredObject Tree()
{
    return {
        .classID = 193, .className = "Tree", .fields = {Reference("m_SpeedTreeWindAsset", "SpeedTreeWindAsset", {})}};
}

namespace
{
using Fields = std::vector<Field>;

void AddCurves(Fields& fields, std::initializer_list<std::string> names)
{
    for (const std::string& name : names)
        for (int i = 0; i < 10; ++i)
            fields.push_back(Float(name + "_" + std::to_string(i), 0));
}

void AddNumbers(Fields& fields, std::initializer_list<std::pair<const char*, float>> numbers)
{
    for (const auto& [name, value] : numbers)
        fields.push_back(Float(name, value));
}

Field Branches(std::string name)
{
    Fields fields;
    AddCurves(fields, {"m_afDistance", "m_afDirectionAdherence", "m_afWhip"});
    AddNumbers(fields, {{"m_fTurbulence", 0.3F}, {"m_fTwitch", 0.75F}, {"m_fTwitchFreqScale", 0.3F}});
    return Struct(std::move(name), "SBranchWindLevel", fields);
}

Field Leaves(std::string name)
{
    Fields fields;
    AddCurves(fields, {"m_afRippleDistance", "m_afTumbleFlip", "m_afTumbleTwist", "m_afTumbleDirectionAdherence",
                       "m_afTwitchThrow"});
    AddNumbers(fields, {{"m_fTwitchSharpness", 20},
                        {"m_fRollMaxScale", 1},
                        {"m_fRollMinScale", 1},
                        {"m_fRollSpeed", 0.3F},
                        {"m_fRollSeparation", 0.005F},
                        {"m_fLeewardScalar", 1}});
    return Struct(std::move(name), "SWindGroup", fields);
}

Field Parameters()
{
    Fields fields;
    AddNumbers(fields, {{"m_fStrengthResponse", 5},
                        {"m_fDirectionResponse", 2.5F},
                        {"m_fAnchorOffset", 0},
                        {"m_fAnchorDistanceScale", 1}});
    for (int i = 0; i < 10; ++i)
        AddCurves(fields, {"Oscillation" + std::to_string(i)});
    AddNumbers(fields, {{"m_fGlobalHeight", 50}, {"m_fGlobalHeightExponent", 2}});
    AddCurves(fields, {"m_afGlobalDistance", "m_afGlobalDirectionAdherence"});
    for (Field field : {Branches("BranchLevel1"), Branches("BranchLevel2"), Leaves("LeafGroup1"), Leaves("LeafGroup2")})
        fields.push_back(field);
    AddCurves(fields, {"m_afFrondRippleDistance"});
    AddNumbers(fields, {{"m_fFrondRippleTile", 10},
                        {"m_fFrondRippleLightingScalar", 1},
                        {"m_fRollingNoiseSize", 0.005F},
                        {"m_fRollingNoiseTwist", 9},
                        {"m_fRollingNoiseTurbulence", 32},
                        {"m_fRollingNoisePeriod", 0.4F},
                        {"m_fRollingNoiseSpeed", 0.05F},
                        {"m_fRollingBranchFieldMin", 0.5F},
                        {"m_fRollingBranchLightingAdjust", 0.5F},
                        {"m_fRollingBranchVerticalOffset", -0.5F},
                        {"m_fRollingLeafRippleMin", 0.5F},
                        {"m_fRollingLeafTumbleMin", 0.5F},
                        {"m_fGustFrequency", 0},
                        {"m_fGustStrengthMin", 0.5F},
                        {"m_fGustStrengthMax", 1},
                        {"m_fGustDurationMin", 1},
                        {"m_fGustDurationMax", 4},
                        {"m_fGustRiseScalar", 1},
                        {"m_fGustFallScalar", 1}});
    return Struct("m_sParams", "SParams", fields);
}
} // namespace

StoredObject SpeedTreeWindAsset()
{
    Fields wind = {Parameters()};
    AddNumbers(wind, {{"BranchWindAnchor0", 0},
                      {"BranchWindAnchor1", 0},
                      {"BranchWindAnchor2", 0},
                      {"m_fMaxBranchLevel1Length", 0}});
    for (const char* name : {"GLOBAL_WIND", "GLOBAL_PRESERVE_SHAPE"})
        wind.push_back(Bool(name, false));
    for (const std::string level : {"_1", "_2"})
        for (const char* name : {"BRANCH_SIMPLE", "BRANCH_DIRECTIONAL", "BRANCH_DIRECTIONAL_FROND", "BRANCH_TURBULENCE",
                                 "BRANCH_WHIP", "BRANCH_OSC_COMPLEX"})
            wind.push_back(Bool(name + level, false));
    for (const std::string group : {"_1", "_2"})
        for (const char* name :
             {"LEAF_RIPPLE_VERTEX_NORMAL", "LEAF_RIPPLE_COMPUTED", "LEAF_TUMBLE", "LEAF_TWITCH", "LEAF_OCCLUSION"})
            wind.push_back(Bool(name + group, false));
    for (const char* name :
         {"FROND_RIPPLE_ONE_SIDED", "FROND_RIPPLE_TWO_SIDED", "FROND_RIPPLE_ADJUST_LIGHTING", "ROLLING"})
        wind.push_back(Bool(name, false));
    return {.classID = 228,
            .className = "SpeedTreeWindAsset",
            .fields = {String("m_Name", "", 0x80001), Struct("m_Wind", "SpeedTreeWind", wind)}};
}

} // namespace GameData
