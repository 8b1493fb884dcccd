#include "Modules/Animation/Constraints/IConstraint.h"

#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"

#include <algorithm>

REGISTER_ABSTRACT_CLASS(IConstraint, "Animation")

void IConstraint::MainThreadCleanup()
{
    m_EnabledNode.Unlink();
    m_KnownNode.Unlink();
    Super::MainThreadCleanup();
}

void IConstraint::AwakeFromLoad(AwakeFromLoadMode mode)
{
    if (!m_KnownNode.IsInList())
        ConstraintManager::Get().AddKnown(m_KnownNode);
    Super::AwakeFromLoad(mode);
}

void IConstraint::CheckConsistency()
{
    Super::CheckConsistency();
    m_Weight = std::clamp(m_Weight, 0.0F, 1.0F);
    MatchSources();
}

void IConstraint::Reset()
{
    Super::Reset();
    m_Weight = 1;
    m_IsActive = false;
}

void IConstraint::AddToManager()
{
    ConstraintManager::Get().AddEnabled(m_EnabledNode);
}

void IConstraint::SetSources(std::span<const ConstraintSource> sources)
{
    m_Sources = dynamic_array<ConstraintSource>(sources.data(), sources.data() + sources.size()); // may be its own
    MatchSources();
    ReportObjectChanged(this);
}

int32_t IConstraint::AddSource(const ConstraintSource& source)
{
    m_Sources.push_back(source);
    MatchSources();
    ReportObjectChanged(this);
    return int32_t(m_Sources.size() - 1);
}

void IConstraint::RemoveSource(int32_t index)
{
    if (!HasSource(index))
        return;
    m_Sources.erase(m_Sources.begin() + index);
    MatchSources();
    ReportObjectChanged(this);
}

void IConstraint::SetSource(int32_t index, const ConstraintSource& source)
{
    if (HasSource(index))
        Store(m_Sources[index], source);
}
