#include "Modules/Animation/Constraints/IConstraint.h"

#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"

#include <algorithm>

REGISTER_ABSTRACT_CLASS(IConstraint, "Animation",
                        {.initialize = &ConstraintManager::InitializeClass,
                         .cleanup = &ConstraintManager::CleanupClass})

void IConstraint::MainThreadCleanup()
{
    OnDependenciesChanged();
    m_EnabledNode.Unlink();
    m_KnownNode.Unlink();
    Super::MainThreadCleanup();
}

void IConstraint::AwakeFromLoad(AwakeFromLoadMode mode)
{
    if (!m_KnownNode.IsInList())
        ConstraintManager::Get().AddKnown(m_KnownNode);
    OnDependenciesChanged();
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
    OnDependenciesChanged();
}

void IConstraint::RemoveFromManager()
{
    m_EnabledNode.Unlink();
    OnDependenciesChanged();
}

/// Happens to constraints that are switched off, too, since others may still wait for them.
void IConstraint::Deactivate(DeactivateOperation operation)
{
    Super::Deactivate(operation);
    OnDependenciesChanged();
}

void IConstraint::OnValueChanged()
{
    if (m_KnownNode.IsInList())
        ConstraintManager::Get().Refresh(*this);
    ReportObjectChanged(this);
}

void IConstraint::OnDependenciesChanged()
{
    if (m_KnownNode.IsInList())
        ConstraintManager::Get().ForgetOrder();
}

void IConstraint::OnSourcesChanged()
{
    MatchSources();
    OnDependenciesChanged();
    ReportObjectChanged(this);
}

void IConstraint::SetSources(std::span<const ConstraintSource> sources)
{
    m_Sources = dynamic_array<ConstraintSource>(sources.data(), sources.data() + sources.size()); // may be its own
    OnSourcesChanged();
}

int32_t IConstraint::AddSource(const ConstraintSource& source)
{
    m_Sources.push_back(source);
    OnSourcesChanged();
    return int32_t(m_Sources.size() - 1);
}

void IConstraint::RemoveSource(int32_t index)
{
    if (!HasSource(index))
        return;
    m_Sources.erase(m_Sources.begin() + index);
    OnSourcesChanged();
}

void IConstraint::SetSource(int32_t index, const ConstraintSource& source)
{
    if (!HasSource(index))
        return;
    StoreDependency(m_Sources[index].sourceTransform, source.sourceTransform);
    Store(m_Sources[index].weight, source.weight);
}
