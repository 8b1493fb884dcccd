/*
 * Looks up light sources by GUID and spreads work over the threads. A lookup that fails gives an
 * empty source of version 0, which receivers take as black.
 */
#include "Host/Enlighten/Solver/Scene.h"

#include "Host/Enlighten/Solver/SystemSolver.h"

#include <atomic>

namespace Enlighten
{
Scene::Source Scene::FindSource(const GeoGuid& system) const
{
    const CpuSystem* const found = systems.Find(system);
    return found ? found->m_Solver->GetSource() : Source{};
}

Scene::Source Scene::FindEnvironment(const GeoGuid& guid) const
{
    const auto found = environments.find(guid);
    // The span points into the map's entry, so it holds only while that entry stays in the map.
    return found != environments.end() ? Source{found->second.environment.cells, found->second.version} : Source{};
}

namespace
{
/// Each thread takes the next part when it has time.
class PartsTask final : public ITask
{
public:
    PartsTask(size_t count, size_t partSize, const std::function<void(size_t, size_t)>& function)
        : m_Count(count), m_PartSize(partSize), m_Function(function)
    {
    }

    uint32_t Run(uint32_t) override
    {
        // With 10 items in parts of 4, the calls get 0, 4, 8 and then 12, which is past the end.
        // Relaxed order is enough, as the counter hands out numbers and guards no other data.
        const size_t begin = m_Next.fetch_add(m_PartSize, std::memory_order_relaxed);
        if (begin >= m_Count)
            return 0;
        m_Function(begin, std::min(begin + m_PartSize, m_Count));
        return 1;
    }

private:
    const size_t m_Count, m_PartSize;
    const std::function<void(size_t, size_t)>& m_Function;
    std::atomic<size_t> m_Next = 0;
};
} // namespace

void Scene::RunInParts(size_t count, size_t partSize, const std::function<void(size_t begin, size_t end)>& function)
{
    // A single part, or a scene without threads, is done at once by the caller.
    if (!properties.threads || count <= partSize)
    {
        if (count > 0)
            function(0, count);
        return;
    }
    PartsTask task(count, partSize, function);
    std::vector<TaskRecord> records(size_t(properties.threads->GetThreadCount()));
    for (uint32_t worker = 0; worker < records.size(); ++worker)
        records[worker] = {&task, nullptr, worker};
    // The task, its records and the function it refers to must live until the last worker is done,
    // so Execute may not return earlier.
    properties.threads->Execute(records.data());
}
} // namespace Enlighten
