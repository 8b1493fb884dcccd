/*
 * Copies constraints into flat arrays, computes their results from these, and writes the results
 * to the transforms. Add grows m_Items, m_Results and m_ResultMasks together, so one index means
 * the same constraint in all three, while each item owns a consecutive run of m_Sources. Run
 * finishes computing its whole range before it applies anything: constraints within a range don't
 * see each other's results, but a later Run sees those of earlier ones.
 */
#include "Modules/Animation/Constraints/ConstraintJob.h"

#include "Modules/Animation/Constraints/ConstraintEvaluation.h"
#include "Modules/Animation/Constraints/IConstraint.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <algorithm>

static ProfilerMarker s_ComputeConstraints("ConstraintJob::ComputeConstraints", kProfilerAnimation);

void ConstraintJobData::Clear()
{
    m_Items.clear();
    m_Sources.clear();
    m_Results.clear();
    m_ResultMasks.clear();
    m_Missing.clear();
}

void ConstraintJobData::Add(const IConstraint& constraint)
{
    // The reference stays valid to the end of the method, as nothing else here grows m_Items.
    ConstraintComponentData& item = m_Items.emplace_back();
    item.constrainedTransform = constraint.GetTransform().GetTransformAccess();
    // With 5 sources already stored and a constraint whose second of three is gone, firstSource is
    // 5, sourceCount becomes 2, and the stored indices are 0 and 2.
    item.firstSource = uint32_t(m_Sources.size());
    const dynamic_array<ConstraintSource>& sources = constraint.GetSources();
    for (size_t i = 0; i < sources.size(); ++i)
        if (const Transform* transform = Find(sources[i].sourceTransform))
            m_Sources.push_back({transform->GetTransformAccess(), uint32_t(i)});
    item.sourceCount = uint32_t(m_Sources.size()) - item.firstSource;

    // Must come after sourceCount is set, which bounds its loop, and before the lookup below,
    // since Describe is what can fill in worldUpReference.
    Refresh(m_Items.size() - 1, constraint);
    if (const Transform* object = Find(item.worldUpReference))
        item.worldUpObject = object->GetTransformAccess();
    m_Results.emplace_back();
    // A mask of 0 makes Apply write nothing until the item has been computed.
    m_ResultMasks.push_back(0);
}

void ConstraintJobData::Refresh(size_t index, const IConstraint& constraint)
{
    ConstraintComponentData& item = m_Items[index];
    item.weight = std::clamp(constraint.GetWeight(), 0.0F, 1.0F);
    constraint.Describe(item);
    for (uint32_t i = 0; i < item.sourceCount; ++i)
    {
        ConstraintSourceData& source = m_Sources[item.firstSource + i];
        // Uses the stored index and not i, because sources that are gone were skipped: with
        // indices 0 and 2, the second entry reads the weight of source 2.
        source.weight = constraint.GetSources()[source.index].weight;
        constraint.DescribeSource(source.index, source);
    }
}

const Transform* ConstraintJobData::Find(PPtr<Transform> reference)
{
    const Transform* transform = reference;
    // A reference that was never set is no loss. Only one that names an object which can't be
    // found is remembered for HasFoundMissing.
    if (!transform && !reference.IsNull())
        m_Missing.push_back(reference);
    return transform;
}

bool ConstraintJobData::HasFoundMissing() const
{
    // Looks each reference up again. Entries stay until Clear, so the answer remains true while
    // such a transform exists and the job isn't filled anew.
    return std::any_of(m_Missing.begin(), m_Missing.end(),
                       [](PPtr<Transform> reference) { return static_cast<Transform*>(reference) != nullptr; });
}

void ConstraintJobData::CompleteJobs() const
{
    ForEachTransform([](const TransformAccess& transform) { transform.hierarchy->CompleteJobs(); });
}

void ConstraintJobData::Run(size_t first, size_t end)
{
    constexpr size_t kFewestForJobs = 32; // they take as long as a job needs to begin
    // 32 constraints are computed right here, 33 go to jobs. Blocks count from 0, so in Run(40,
    // 140) a block from 32 to 64 computes items 72 to 104.
    if (end - first <= kFewestForJobs)
        Compute(first, end);
    else
        ForEachJobBlock(end - first, kFewestForJobs,
                        [&](size_t blockFirst, size_t blockEnd) { Compute(first + blockFirst, first + blockEnd); });
    Apply(first, end);
}

void ConstraintJobData::Compute(size_t first, size_t end)
{
    const ProfilerMarker::AutoSample sample(s_ComputeConstraints);
    for (size_t i = first; i < end; ++i)
    {
        const ConstraintComponentData& item = m_Items[i];
        // Each block writes only the elements of its own items, so the blocks need no lock.
        m_ResultMasks[i] =
            EvaluateConstraint(item, {m_Sources.data() + item.firstSource, item.sourceCount}, m_Results[i]);
    }
}

void ConstraintJobData::Apply(size_t first, size_t end) const
{
    // Most hierarchies are small, and other processors have just read them.
    constexpr size_t kPrefetchDistance = 20, kSmallHierarchy = 256;
    for (size_t i = first; i < end; ++i)
    {
        // The check keeps the look ahead inside the range; the last 20 items have nothing further
        // to prefetch.
        if (i + kPrefetchDistance < end)
            PrefetchForWriting<kSmallHierarchy>(m_Items[i + kPrefetchDistance].constrainedTransform.hierarchy);
        const TransformAccess& transform = m_Items[i].constrainedTransform;
        const xform& result = m_Results[i];
        const uint32_t mask = m_ResultMasks[i];
        const Vector3f position(result.t[0], result.t[1], result.t[2]);
        const Quaternionf rotation(result.q[0], result.q[1], result.q[2], result.q[3]);
        bool hasChanged = false;
        // The masks tested here are those that EvaluateConstraint can return; 0 matches none and
        // leaves the transform alone.
        if (mask == (kConstrainsPosition | kConstrainsRotation))
            hasChanged = transform.SetLocalPositionAndRotation(position, rotation);
        else if (mask == kConstrainsPosition)
            hasChanged = transform.SetLocalPosition(position);
        else if (mask == kConstrainsRotation)
            hasChanged = transform.SetLocalRotation(rotation);
        else if (mask == kConstrainsScale)
            hasChanged = transform.SetLocalScale(Vector3f(result.s[0], result.s[1], result.s[2]));
        // Unchanged transforms queue nothing, so a constraint that has settled causes no further
        // work for those who follow changes.
        if (hasChanged)
            TransformChangeDispatch::Get().QueueHierarchy(*transform.hierarchy);
    }
}
