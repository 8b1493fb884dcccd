/*
 * Plays one layer of a state machine through two StatePlayerPlayables, which take turns as the
 * current and the next state, and a pose that can stand in for the current one. Callers name a
 * role and GetPort turns it into a port, so a transition ends by flipping m_IsSwapped and no clip
 * has to move. CreateInputs comes first, then SetClips, since SetState dereferences m_Clips. For a
 * player the order is SetState, SetLeaves, SetTimes: the state fills the clip slots, the leaves
 * weight them, and the times reach only slots that have a weight.
 */
#include "Modules/Animation/Playables/LayerStateMixer.h"

#include "Modules/Animation/StateMachine/StateMachineEvaluation.h"
#include "Runtime/Director/PlayableGraph.h"

// --- One state ---

template <class T, class... Arguments>
static T& CreateInside(AnimationPlayable& owner, int32_t port, Arguments... arguments)
{
    T& playable = owner.GetGraph()->CreatePlayable<T>(arguments...);
    playable.SetInternal();
    ConnectInside(playable, owner, port);
    return playable;
}

void StatePlayerPlayable::CreateInputs()
{
    // One port more than there are clips: with 3 clips, ports 0 to 2 hold them and port 3 holds
    // the pose. All start at weight 0, so nothing shows until SetLeaves or SetEmpty.
    SetInputCount(int32_t(m_ClipCount) + 1);
    for (uint32_t i = 0; i < m_ClipCount; ++i)
        CreateInside<AnimationClipPlayable>(*this, int32_t(i));
    CreateInside<AnimationPosePlayable>(*this, int32_t(m_ClipCount));
    for (int32_t i = 0; i < GetInputCount(); ++i)
        SetInputWeight(i, 0);
}

void StatePlayerPlayable::SetState(const StateConstant& state, const BlendTreeConstant* motion,
                                   const ClipBindingSet& clips)
{
    // The whole struct is replaced, so the time, length and multiplier of the former state are
    // gone until SetTimes fills them. SetLeaves multiplies by this speed and therefore has to come
    // later.
    m_Info = {.name = int32_t(state.m_NameID),
              .path = int32_t(state.m_PathID),
              .fullPath = int32_t(state.m_FullPathID),
              .speed = state.m_Speed,
              .tag = int32_t(state.m_TagID),
              .loop = state.m_Loop};
    m_IKOnFeet = state.m_IKOnFeet;
    m_WriteDefaultValues = state.m_WriteDefaultValues;
    UpdateClips(motion, clips);
}

void StatePlayerPlayable::UpdateClips(const BlendTreeConstant* motion, const ClipBindingSet& clips)
{
    m_UsedClipCount = 0;
    if (motion)
        for (const BlendTreeNodeConstant* node : motion->m_NodeArray)
        {
            // Slots are given to leaves in node order: for an inner node, leaf A and leaf B, A
            // gets slot 0 and B slot 1. BlendTreeLeaf::index counts the same way. Leaves beyond
            // m_ClipCount get no slot.
            if (!node->IsLeaf() || m_UsedClipCount == m_ClipCount)
                continue;
            // A clip number out of range still uses up a slot, with no clip in it, so that the
            // leaves after it keep their index.
            AnimationClip* clip = node->m_ClipID < clips.clips.size() ? clips.clips[node->m_ClipID].clip : nullptr;
            GetClipPlayable(m_UsedClipCount++).SetClip(clip);
        }
    for (uint32_t i = 0; i < m_ClipCount; ++i)
    {
        if (i >= m_UsedClipCount)
        {
            GetClipPlayable(i).SetClip(nullptr);
            SetInputWeight(int32_t(i), 0); // left by an interrupted transition to a state with more clips
        }
        GetClipPlayable(i).ClearEventRange();
    }
}

void StatePlayerPlayable::Clear()
{
    for (uint32_t i = 0; i < m_ClipCount; ++i)
    {
        SetInputWeight(int32_t(i), 0);
        GetClipPlayable(i).SetClip(nullptr);
    }
}

void StatePlayerPlayable::SetLeaves(std::span<const BlendTreeLeaf> leaves, float cycleOffset, bool mirror)
{
    // Leaves missing from the new list would otherwise keep the weight of the last call.
    for (uint32_t i = 0; i < m_UsedClipCount; ++i)
        SetInputWeight(int32_t(i), 0);
    for (const BlendTreeLeaf& leaf : leaves)
    {
        // Slot m_ClipCount is the pose, which GetClipPlayable would wrongly cast to a clip.
        if (leaf.index >= m_UsedClipCount)
            break;
        SetInputWeight(int32_t(leaf.index), leaf.weight);
        ClipPlayback& playback = GetClipPlayable(leaf.index).playback;
        playback.speed = leaf.speed * m_Info.speed;
        // Two mirrors cancel out: a mirrored leaf in a mirrored state plays as it was made. The
        // half cycle below depends on the state's mirror alone, so offsets 0.2 and 0.1 give 0.8
        // when it is set.
        playback.mirror = leaf.mirror != mirror;
        // A mirrored walk begins with the other foot.
        playback.cycleOffset = leaf.cycleOffset + cycleOffset + (mirror ? 0.5F : 0);
    }
}

bool StatePlayerPlayable::SetTimes(const StateTimes& times, const StateMachineMemory& memory)
{
    m_Info.normalizedTime = float(times.time);
    m_Info.length = times.duration;
    m_Info.speedMultiplier = times.speedMultiplier;
    bool playsClips = false;
    for (uint32_t i = 0; i < m_UsedClipCount; ++i)
    {
        if (GetInputs()[i].weight == 0)
            continue;
        // Set before the clip is looked at, so a weighted leaf without a clip still counts as
        // playing.
        playsClips = true;
        AnimationClipPlayable& playable = GetClipPlayable(i);
        if (!playable.GetClip())
            continue;
        playable.playback.footIK = m_IKOnFeet;
        playable.playback.writeDefaultValues = m_WriteDefaultValues;
        const double length = playable.GetClip()->GetDuration();
        // State times count in clip lengths: 1.5 on a clip of 2 seconds becomes 3 seconds.
        playable.SetTime(times.clipTime * length);
        // A time driven by a parameter can jump either way, so both times are made equal and no
        // stretch of the clip lies between them. Its events go through MoveEventRange instead.
        playable.SetPreviousTime((times.isDrivenByParameter ? times.clipTime : times.previousTime) * length);
        playable.SetState(m_Info, &memory);
        if (times.isDrivenByParameter)
            playable.MoveEventRange(times.clipTime);
        else
            playable.ClearEventRange();
    }
    return playsClips;
}

void StatePlayerPlayable::SetEmpty(bool isEmpty)
{
    SetInputWeight(int32_t(m_ClipCount), isEmpty);
    if (isEmpty)
        static_cast<AnimationPosePlayable&>(*GetInputs()[m_ClipCount].source).mustReadPreviousPose = true;
}

void StatePlayerPlayable::LeaveAt(double time)
{
    // Weights are not looked at here; each used slot that has a clip gets the end, converted to
    // its own seconds.
    for (uint32_t i = 0; i < m_UsedClipCount; ++i)
        if (AnimationClipPlayable& playable = GetClipPlayable(i); playable.GetClip())
            playable.EndMotionAt(time * playable.GetClip()->GetDuration());
}

bool StatePlayerPlayable::HasMotion() const
{
    // The pose input is counted too, so an empty state has motion once SetEmpty gave it weight 1.
    for (int32_t i = 0; i < GetInputCount(); ++i)
        if (GetInputs()[i].weight != 0)
            return true;
    return false;
}

// --- One layer ---

void LayerStateMixer::CreateInputs(uint32_t clipCount)
{
    SetInputCount(3);
    for (const int32_t port : {0, 1})
        CreateInside<StatePlayerPlayable>(*this, port, clipCount).CreateInputs();
    CreateInside<AnimationPosePlayable>(*this, kPosePort);
    SetWeights(1, 0);
}

void LayerStateMixer::SetState(StatePlayer player, const StateConstant& state, const BlendTreeConstant* motion)
{
    GetPlayer(player).SetState(state, motion, *m_Clips);
}

void LayerStateMixer::SetLeaves(StatePlayer player, std::span<const BlendTreeLeaf> leaves, float cycleOffset,
                                bool mirror)
{
    GetPlayer(player).SetLeaves(leaves, cycleOffset, mirror);
}

bool LayerStateMixer::SetTimes(StatePlayer player, const StateTimes& times, const StateMachineMemory& memory)
{
    return GetPlayer(player).SetTimes(times, memory);
}

void LayerStateMixer::SetEmpty(StatePlayer player, bool isEmpty)
{
    GetPlayer(player).SetEmpty(isEmpty);
    // Only ever added here, so a player that is not empty cannot withdraw the other's request.
    // TakeWantsPose resets it.
    m_WantsPose |= isEmpty;
}

bool LayerStateMixer::HasMotion(StatePlayer player) const
{
    // While the source is frozen the pose stands for the current player, whose own clips then do
    // not count.
    return !(player == kCurrentPlayer && m_HasFrozenSource) && GetPlayer(player).HasMotion();
}

void LayerStateMixer::SetWeights(float current, float next)
{
    // With a frozen source, weights 0.3 and 0.7 become 0 for the current player, 0.7 for the next
    // and 0.3 for the pose.
    SetInputWeight(GetPort(kCurrentPlayer), m_HasFrozenSource ? 0 : current);
    SetInputWeight(GetPort(kNextPlayer), next);
    SetInputWeight(kPosePort, m_HasFrozenSource ? current : 0);
}

void LayerStateMixer::LeaveCurrentAt(double time)
{
    GetPlayer(kCurrentPlayer).LeaveAt(time);
    m_IsCurrentLeft = true;
}

void LayerStateMixer::ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                        AnimationNodeOutput& output)
{
    AnimationMixerPlayable::ProcessRootMotion(context, input, output);
    // The exchange stands first so that the flag is cleared even when another condition returns. A
    // current player that still has weight was already mixed in by the base class and must not be
    // added twice.
    if (!std::exchange(m_IsCurrentLeft, false) || !input.needsRootMotion || GetPlayerWeight(kCurrentPlayer) > 0)
        return;
    // Once: further steps of the physics go on with the next state.
    AnimationNodeOutput before(*context.layout, context.avatar->IsHuman());
    GetPlayer(kCurrentPlayer).ProcessRootMotion(context, input, before);
    output.hasRootMotion |= before.hasRootMotion;
    // The left state's motion is the outer factor: if it turned the object by 90 degrees, the next
    // state's step goes in the turned direction.
    output.motion.SetDelta(before.motion.GetDelta() * output.motion.GetDelta());
}

void LayerStateMixer::FinishTransition()
{
    // Has to precede the swap, after which kCurrentPlayer names the player that was next. Likewise
    // the frozen flag must be down before SetWeights, or the full weight would go to the pose.
    GetPlayer(kCurrentPlayer).Clear();
    m_IsSwapped = !m_IsSwapped;
    m_HasFrozenSource = m_IsFrozenSourceEmpty = m_IsCurrentLeft = false;
    GetPose().applyFootIK = false;
    SetWeights(1, 0);
}

void LayerStateMixer::FreezeSource(bool ikOnFeet, bool isEmpty)
{
    m_HasFrozenSource = true;
    m_IsFrozenSourceEmpty = isEmpty;
    GetPose().applyFootIK = ikOnFeet;
}

void LayerStateMixer::RestoreSource(bool hasFrozenSource, bool ikOnFeet)
{
    // When both sides agree nothing is changed, and ikOnFeet is not read.
    if (m_HasFrozenSource && !hasFrozenSource)
        FinishTransition();
    else if (!m_HasFrozenSource && hasFrozenSource)
        FreezeSource(ikOnFeet, false);
}
