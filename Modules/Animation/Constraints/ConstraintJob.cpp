#include "Modules/Animation/Constraints/ConstraintJob.h"

#include "Modules/Animation/Constraints/ConstraintEvaluation.h"
#include "Modules/Animation/Constraints/IConstraint.h"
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
}

void ConstraintJobData::Add(const IConstraint& constraint)
{
    ConstraintComponentData data;
    data.weight = std::clamp(constraint.GetWeight(), 0.0F, 1.0F);
    data.constrainedTransform = constraint.GetGameObject().GetTransform()->GetTransformAccess();
    constraint.Describe(data);

    data.firstSource = uint32_t(m_Sources.size());
    const dynamic_array<ConstraintSource>& sources = constraint.GetSources();
    for (size_t i = 0; i < sources.size(); ++i)
        if (const Transform* transform = sources[i].sourceTransform)
        {
            ConstraintSourceData source = {transform->GetTransformAccess(), sources[i].weight};
            constraint.DescribeSource(i, source);
            m_Sources.push_back(source);
        }
    data.sourceCount = uint32_t(m_Sources.size()) - data.firstSource;
    m_Items.push_back(data);
}

void ConstraintJobData::ComputeConstraint(size_t index)
{
    const ConstraintComponentData& item = m_Items[index];
    m_ResultMasks[index] =
        EvaluateConstraint(item, {m_Sources.data() + item.firstSource, item.sourceCount}, m_Results[index]);
}

void ConstraintJobData::ComputeConstraints()
{
    constexpr size_t kFewestForJobs = 32; // they take as long as a job needs to begin
    m_Results.resize(m_Items.size());
    m_ResultMasks.resize(m_Items.size());
    const auto compute = [this](size_t first, size_t end)
    {
        const ProfilerMarker::AutoSample sample(s_ComputeConstraints);
        for (size_t i = first; i < end; ++i)
            ComputeConstraint(i);
    };
    if (m_Items.size() <= kFewestForJobs)
        compute(0, m_Items.size());
    else
        ForEachJobBlock(m_Items.size(), kFewestForJobs, compute);
}

void ConstraintJobData::ApplyResults() const
{
    for (size_t i = 0; i < m_Items.size(); ++i)
    {
        const TransformAccess& transform = m_Items[i].constrainedTransform;
        const xform& result = m_Results[i];
        const uint32_t mask = m_ResultMasks[i];
        bool hasChanged = false;
        if (mask & kConstrainsPosition)
            hasChanged |= transform.SetLocalPosition(Vector3f(result.t[0], result.t[1], result.t[2]));
        if (mask & kConstrainsRotation)
            hasChanged |= transform.SetLocalRotation(Quaternionf(result.q[0], result.q[1], result.q[2], result.q[3]));
        if (mask & kConstrainsScale)
            hasChanged |= transform.SetLocalScale(Vector3f(result.s[0], result.s[1], result.s[2]));
        if (hasChanged)
            TransformChangeDispatch::Get().QueueHierarchy(*transform.hierarchy);
    }
}
