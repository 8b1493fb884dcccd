/*
 * Describes how the wind of a kind of tree is stored, and ties its simulation to the life of the
 * asset. The Transfer functions hand each setting and its stored name to a transfer object, going
 * down from the asset through its wind and the parameters to the levels of branches and the groups
 * of leaves. Only settings pass through here: the strength, direction and clocks of the running
 * simulation don't. Once loaded, the asset registers its wind with the manager, which keeps a
 * pointer to it until the cleanup takes it out again.
 */
#include "Modules/Terrain/Wind/SpeedTreeWindAsset.h"

#include "Modules/Terrain/Wind/SpeedTreeWindManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(SpeedTreeWindAsset, "Terrain")

// --- How it is stored: each sample of a curve is a field of its own ---

#define TRANSFER_CURVE(curve, name)                                                                                    \
    do                                                                                                                 \
    {                                                                                                                  \
        static constexpr const char* kNames[] = {name "_0", name "_1", name "_2", name "_3", name "_4",                \
                                                 name "_5", name "_6", name "_7", name "_8", name "_9"};               \
        TransferList(transfer, (curve).samples, kNames);                                                               \
    } while (false)

template <class TransferFunction, class T, size_t kCount>
static void TransferList(TransferFunction& transfer, T (&values)[kCount], const char* const (&names)[kCount])
{
    // Both arrays share kCount, so a list with a name too few or too many doesn't compile. Only
    // the index ties a value to its name, though: swapping two names swaps two settings without
    // any error.
    for (size_t i = 0; i < kCount; ++i)
        transfer.Transfer(values[i], names[i]);
}

template <class TransferFunction>
void SBranchWindLevel::Transfer(TransferFunction& transfer)
{
    // The macro pastes _0 to _9 onto the name, which therefore has to be a string literal:
    // samples[3] of this curve goes by m_afDistance_3. Both levels of branches use the same names,
    // which don't clash because each level is transferred as a field of its own.
    TRANSFER_CURVE(distance, "m_afDistance");
    TRANSFER_CURVE(directionAdherence, "m_afDirectionAdherence");
    TRANSFER_CURVE(whip, "m_afWhip");
    transfer.Transfer(turbulence, "m_fTurbulence");
    transfer.Transfer(twitch, "m_fTwitch");
    transfer.Transfer(twitchFreqScale, "m_fTwitchFreqScale");
}

template <class TransferFunction>
void SWindGroup::Transfer(TransferFunction& transfer)
{
    // The order has to match that of roll, where the maximum comes before the minimum. With the
    // defaults, m_fRollSpeed is the third value, 0.3.
    static constexpr const char* kRoll[] = {"m_fRollMaxScale", "m_fRollMinScale", "m_fRollSpeed", "m_fRollSeparation"};
    TRANSFER_CURVE(rippleDistance, "m_afRippleDistance");
    TRANSFER_CURVE(tumbleFlip, "m_afTumbleFlip");
    TRANSFER_CURVE(tumbleTwist, "m_afTumbleTwist");
    TRANSFER_CURVE(tumbleDirectionAdherence, "m_afTumbleDirectionAdherence");
    TRANSFER_CURVE(twitchThrow, "m_afTwitchThrow");
    transfer.Transfer(twitchSharpness, "m_fTwitchSharpness");
    TransferList(transfer, roll, kRoll);
    transfer.Transfer(leewardScalar, "m_fLeewardScalar");
}

template <class TransferFunction>
void SpeedTreeWindParameters::Transfer(TransferFunction& transfer)
{
    // One name for each entry of rolling, in the same order. With the defaults, index 7 gives
    // m_fRollingBranchVerticalOffset the value -0.5.
    static constexpr const char* kRolling[] = {"m_fRollingNoiseSize",
                                               "m_fRollingNoiseTwist",
                                               "m_fRollingNoiseTurbulence",
                                               "m_fRollingNoisePeriod",
                                               "m_fRollingNoiseSpeed",
                                               "m_fRollingBranchFieldMin",
                                               "m_fRollingBranchLightingAdjust",
                                               "m_fRollingBranchVerticalOffset",
                                               "m_fRollingLeafRippleMin",
                                               "m_fRollingLeafTumbleMin"};
    // Here the minimum comes before the maximum, the other way round from roll: by default the
    // strength goes from 0.5 to 1 and the duration from 1 to 4.
    static constexpr const char* kGusts[] = {"m_fGustFrequency",   "m_fGustStrengthMin", "m_fGustStrengthMax",
                                             "m_fGustDurationMin", "m_fGustDurationMax", "m_fGustRiseScalar",
                                             "m_fGustFallScalar"};
    transfer.Transfer(strengthResponse, "m_fStrengthResponse");
    transfer.Transfer(directionResponse, "m_fDirectionResponse");
    transfer.Transfer(anchorOffset, "m_fAnchorOffset");
    transfer.Transfer(anchorDistanceScale, "m_fAnchorDistanceScale");
    // The clocks are written out one by one because the macro needs literals, so a loop couldn't
    // form the names. Ten clocks with ten samples each make 100 fields, from Oscillation0_0 to
    // Oscillation9_9. Whoever raises kOscillatorCount has to add lines here, as the compiler won't
    // ask for them.
    TRANSFER_CURVE(oscillations[0], "Oscillation0");
    TRANSFER_CURVE(oscillations[1], "Oscillation1");
    TRANSFER_CURVE(oscillations[2], "Oscillation2");
    TRANSFER_CURVE(oscillations[3], "Oscillation3");
    TRANSFER_CURVE(oscillations[4], "Oscillation4");
    TRANSFER_CURVE(oscillations[5], "Oscillation5");
    TRANSFER_CURVE(oscillations[6], "Oscillation6");
    TRANSFER_CURVE(oscillations[7], "Oscillation7");
    TRANSFER_CURVE(oscillations[8], "Oscillation8");
    TRANSFER_CURVE(oscillations[9], "Oscillation9");
    transfer.Transfer(globalHeight, "m_fGlobalHeight");
    transfer.Transfer(globalHeightExponent, "m_fGlobalHeightExponent");
    TRANSFER_CURVE(globalDistance, "m_afGlobalDistance");
    TRANSFER_CURVE(globalDirectionAdherence, "m_afGlobalDirectionAdherence");
    // The stored names count from 1 and the arrays from 0: BranchLevel2 is branches[1], and
    // LeafGroup2 is leaves[1].
    transfer.Transfer(branches[0], "BranchLevel1");
    transfer.Transfer(branches[1], "BranchLevel2");
    transfer.Transfer(leaves[0], "LeafGroup1");
    transfer.Transfer(leaves[1], "LeafGroup2");
    TRANSFER_CURVE(frondRippleDistance, "m_afFrondRippleDistance");
    transfer.Transfer(frondRippleTile, "m_fFrondRippleTile");
    transfer.Transfer(frondRippleLightingScalar, "m_fFrondRippleLightingScalar");
    TransferList(transfer, rolling, kRolling);
    TransferList(transfer, gusts, kGusts);
}

template <class TransferFunction>
void SpeedTreeWind::Transfer(TransferFunction& transfer)
{
    // The position in this list is the index into m_Options, so it has to agree with the Option
    // enum: BRANCH_DIRECTIONAL_1 stands at 3, like kDirectionalBranches1, and BRANCH_DIRECTIONAL_2
    // at 9, like kDirectionalBranches2. The compiler checks the length against kOptionCount but
    // not the order.
    static constexpr const char* kOptions[] = {"GLOBAL_WIND",
                                               "GLOBAL_PRESERVE_SHAPE",
                                               "BRANCH_SIMPLE_1",
                                               "BRANCH_DIRECTIONAL_1",
                                               "BRANCH_DIRECTIONAL_FROND_1",
                                               "BRANCH_TURBULENCE_1",
                                               "BRANCH_WHIP_1",
                                               "BRANCH_OSC_COMPLEX_1",
                                               "BRANCH_SIMPLE_2",
                                               "BRANCH_DIRECTIONAL_2",
                                               "BRANCH_DIRECTIONAL_FROND_2",
                                               "BRANCH_TURBULENCE_2",
                                               "BRANCH_WHIP_2",
                                               "BRANCH_OSC_COMPLEX_2",
                                               "LEAF_RIPPLE_VERTEX_NORMAL_1",
                                               "LEAF_RIPPLE_COMPUTED_1",
                                               "LEAF_TUMBLE_1",
                                               "LEAF_TWITCH_1",
                                               "LEAF_OCCLUSION_1",
                                               "LEAF_RIPPLE_VERTEX_NORMAL_2",
                                               "LEAF_RIPPLE_COMPUTED_2",
                                               "LEAF_TUMBLE_2",
                                               "LEAF_TWITCH_2",
                                               "LEAF_OCCLUSION_2",
                                               "FROND_RIPPLE_ONE_SIDED",
                                               "FROND_RIPPLE_TWO_SIDED",
                                               "FROND_RIPPLE_ADJUST_LIGHTING",
                                               "ROLLING"};
    transfer.Transfer(m_Parameters, "m_sParams");
    transfer.Transfer(m_BranchAnchor.x, "BranchWindAnchor0");
    transfer.Transfer(m_BranchAnchor.y, "BranchWindAnchor1");
    transfer.Transfer(m_BranchAnchor.z, "BranchWindAnchor2");
    transfer.Transfer(m_MaxBranchLength, "m_fMaxBranchLevel1Length");
    TransferList(transfer, m_Options, kOptions);
}

template <class TransferFunction>
void SpeedTreeWindAsset::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Wind, "m_Wind");
}
IMPLEMENT_OBJECT_TRANSFER(SpeedTreeWindAsset)

// --- Its life ---

void SpeedTreeWindAsset::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // The manager keeps the address of m_Wind, which stays the same as long as the asset lives. If
    // the asset is already registered, the call changes nothing, and a wind that is blowing goes
    // on without a jerk.
    SpeedTreeWindManager::Get().RegisterWind(m_Wind);
}

void SpeedTreeWindAsset::MainThreadCleanup()
{
    // This has to happen before the asset is gone, or the next update of the manager would follow
    // a pointer to a wind that no longer exists. A wind that was never registered does no harm
    // here.
    SpeedTreeWindManager::Get().UnregisterWind(m_Wind);
    Super::MainThreadCleanup();
}
