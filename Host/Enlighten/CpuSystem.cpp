#include "Host/Enlighten/CpuSystem.h"

#include "Host/Enlighten/Solver/SystemSolver.h"

namespace Enlighten
{
CpuSystem::CpuSystem() : m_Solver(std::make_unique<SystemSolver>()) {}

CpuSystem::~CpuSystem() = default;

const GeoGuid& CpuSystem::GetGuid() const
{
    return m_Solver->GetGuid();
}

void CpuSystem::SetEnvironment(const GeoGuid& environment)
{
    m_Solver->SetEnvironment(environment);
}

void CpuSystem::SetMaterialInput(const AlbedoBuffer* albedo, const EmissiveBuffer* emissive)
{
    m_Solver->SetMaterialInput(albedo, emissive);
}

void CpuSystem::SetRequiredUpdates(uint32_t count)
{
    m_Solver->requiredUpdates = count;
}

uint32_t CpuSystem::GetRequiredUpdates() const
{
    return m_Solver->requiredUpdates;
}

bool CpuSystem::IsConverged() const
{
    return m_Solver->isConverged;
}

bool CpuSystem::IsOutputValid(SystemOutput output) const
{
    return m_Solver->HasOutput(output);
}
} // namespace Enlighten
