#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Joints/JointLimitsPhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

// The state of an articulation's joints, as lists of numbers. PhysX gives and takes them in caches, which have no
// values for the root. The lists that scripts see have six for it.

namespace
{
constexpr int32_t kRootDofCount = 6;

using LinkJoint = PxArticulationJointReducedCoordinate;

/// The axes that a joint turns about or slides along, in the order of its values.
struct JointAxes
{
    explicit JointAxes(const LinkJoint* joint)
    {
        const PxArticulationJointType::Enum type = joint ? joint->getJointType() : PxArticulationJointType::eFIX;
        if (type == PxArticulationJointType::eFIX || type == PxArticulationJointType::eUNDEFINED)
            return;
        for (uint32_t axis = 0; axis < PxArticulationAxis::eCOUNT && count < 3; ++axis)
            if (joint->getMotion(PxArticulationAxis::Enum(axis)) != PxArticulationMotion::eLOCKED)
                axes[count++] = PxArticulationAxis::Enum(axis);
        if (count == 2) // a ball joint holds the third by force, and has a value for it
            for (uint32_t axis = 0; axis < PxArticulationAxis::eX; ++axis)
                if (axes[0] != axis && axes[1] != axis)
                    axes[2] = PxArticulationAxis::Enum(axis), count = 3;
    }

    PxArticulationAxis::Enum axes[3] = {};
    int32_t count = 0;
};

const LinkJoint* GetJoint(const PxArticulationLink& link)
{
    return static_cast<const LinkJoint*>(link.getInboundJoint());
}

ArticulationBody& GetBody(const PxArticulationLink& link)
{
    return *static_cast<ArticulationBody*>(static_cast<Object*>(link.userData));
}

class Cache
{
public:
    explicit Cache(PxArticulationReducedCoordinate& articulation)
        : m_Articulation(articulation), m_Cache(articulation.createCache())
    {
    }
    Cache(PxArticulationReducedCoordinate& articulation, PxArticulationCacheFlags state) : Cache(articulation)
    {
        articulation.copyInternalStateToCache(*m_Cache, state);
    }
    Cache(const Cache&) = delete;
    ~Cache() { m_Articulation.releaseCache(*m_Cache); }

    PxArticulationCache& operator*() { return *m_Cache; }
    PxArticulationCache* operator->() const { return m_Cache; }

    float* Get(ArticulationQuantity quantity)
    {
        return quantity == kJointPositions       ? m_Cache->jointPosition
               : quantity == kJointVelocities    ? m_Cache->jointVelocity
               : quantity == kJointAccelerations ? m_Cache->jointAcceleration
                                                 : m_Cache->jointForce;
    }

private:
    PxArticulationReducedCoordinate& m_Articulation;
    PxArticulationCache* m_Cache;
};

PxArticulationCacheFlags ToFlags(ArticulationQuantity quantity)
{
    return PxArticulationCacheFlags(PxU8(quantity));
}
} // namespace

/// The places in the lists where the values of each link begin.
struct ArticulationBody::Layout
{
    explicit Layout(const PxArticulationReducedCoordinate& articulation)
        : links(articulation.getNbLinks(), kMemTempAlloc), starts(articulation.getNbLinks(), kMemTempAlloc)
    {
        articulation.getLinks(links.data(), uint32_t(links.size()));
        std::sort(links.begin(), links.end(),
                  [](const PxArticulationLink* a, const PxArticulationLink* b)
                  { return a->getLinkIndex() < b->getLinkIndex(); });
        const bool isFixed = articulation.getArticulationFlags() & PxArticulationFlag::eFIX_BASE;
        total = rootCount = isFixed ? 0 : kRootDofCount;
        for (size_t i = 1; i < links.size(); ++i)
        {
            starts[i] = total;
            total += JointAxes(GetJoint(*links[i])).count;
        }
        if (!starts.empty())
            starts[0] = 0;
    }

    bool HasSize(size_t size) const
    {
        if (size != size_t(total))
            LogError("Articulation cache size (%i) does not match supplied list size (%i). Articulation cache size is "
                     "calculated as a sum of all joints' degrees of freedom increased by 6 if the root body is not "
                     "immovable",
                     total, int(size));
        return size == size_t(total);
    }

    dynamic_array<float> ToList(const float* values) const
    {
        dynamic_array<float> list(size_t(total), 0.0F, kMemTempAlloc);
        std::copy_n(values, total - rootCount, list.begin() + rootCount);
        return list;
    }

    dynamic_array<PxArticulationLink*> links; // by index
    dynamic_array<int32_t> starts;
    int32_t rootCount;
    int32_t total;
};

int32_t ArticulationBody::GetDofCount() const
{
    return JointAxes(GetInboundJoint()).count;
}

bool ArticulationBody::GetDofStartIndices(dynamic_array<int32_t>& starts, int32_t& total) const
{
    if (!IsSimulated())
        return false;
    const Layout layout(*m_Articulation);
    starts.assign(layout.starts.begin(), layout.starts.end());
    total = layout.total;
    return true;
}

// --- Positions, velocities, accelerations and forces ---

/// Computes the forces of the drives, which PhysX doesn't tell.
static void ComputeDriveForces(const dynamic_array<PxArticulationLink*>& links, Cache& cache)
{
    float* force = cache->jointForce;
    const float* position = cache->jointPosition;
    const float* velocity = cache->jointVelocity;
    for (size_t i = 1; i < links.size(); ++i)
    {
        auto& joint = *static_cast<LinkJoint*>(links[i]->getInboundJoint());
        const JointAxes axes(&joint);
        for (int32_t k = 0; k < axes.count; ++k, ++force, ++position, ++velocity)
        {
            float stiffness, damping, limit;
            PxArticulationDriveType::Enum type;
            joint.getDrive(axes.axes[k], stiffness, damping, limit, type);
            const float wanted = stiffness * (joint.getDriveTarget(axes.axes[k]) - *position) +
                                 damping * (joint.getDriveVelocity(axes.axes[k]) - *velocity);
            *force = std::clamp(wanted, -std::abs(limit), std::abs(limit));
        }
    }
}

bool ArticulationBody::GetJointValues(ArticulationQuantity quantity, dynamic_array<float>& values) const
{
    if (!IsSimulated())
        return false;
    const Layout layout(*m_Articulation);
    const bool areDrives = quantity == kDriveForces;
    Cache cache(*m_Articulation,
                areDrives ? PxArticulationCache::ePOSITION | PxArticulationCache::eVELOCITY : ToFlags(quantity));
    if (areDrives)
        ComputeDriveForces(layout.links, cache);
    values = layout.ToList(cache.Get(quantity));
    return true;
}

bool ArticulationBody::SetJointValues(ArticulationQuantity quantity, std::span<const float> values)
{
    if (!IsSimulated())
        return false;
    const Layout layout(*m_Articulation);
    const bool areFinite = std::all_of(values.begin(), values.end(), [](float v) { return std::isfinite(v); });
    if (!layout.HasSize(values.size()) || IsRefused(areFinite))
        return false;
    SyncBatchQueries();
    Cache cache(*m_Articulation, ToFlags(quantity));
    std::copy(values.begin() + layout.rootCount, values.end(), cache.Get(quantity));
    m_Articulation->applyCache(*cache, ToFlags(quantity), true);
    return true;
}

ArticulationReducedSpace ArticulationBody::GetJointState(ArticulationQuantity quantity) const
{
    ArticulationReducedSpace state;
    dynamic_array<float> values(kMemTempAlloc);
    if (!GetJointValues(quantity, values))
        return state;
    state.dofCount = GetDofCount();
    const Layout layout(*m_Articulation);
    std::copy_n(values.begin() + layout.starts[m_Link->getLinkIndex()], state.dofCount, state.values);
    return state;
}

/// Sets as many values as the joint has, whatever the state says about their number.
void ArticulationBody::SetJointState(ArticulationQuantity quantity, const ArticulationReducedSpace& state)
{
    dynamic_array<float> values(kMemTempAlloc);
    if (!GetJointValues(quantity, values))
        return;
    const Layout layout(*m_Articulation);
    std::copy_n(state.values, GetDofCount(), values.begin() + layout.starts[m_Link->getLinkIndex()]);
    SetJointValues(quantity, values);
}

// --- Across scenes ---

/// Remembers how the joints stand: PhysX forgets it with the scene.
void ArticulationBody::RememberJoints() const
{
    const Layout layout(*m_Articulation);
    const Cache cache(*m_Articulation, PxArticulationCache::ePOSITION);
    const float* value = cache->jointPosition;
    for (size_t i = 1; i < layout.links.size(); ++i)
    {
        ArticulationBody& body = GetBody(*layout.links[i]);
        body.m_LastPosition.dofCount = body.GetDofCount();
        std::copy_n(value, body.GetDofCount(), body.m_LastPosition.values);
        value += body.GetDofCount();
    }
}

void ArticulationBody::ResumeJoints() const
{
    const Layout layout(*m_Articulation);
    Cache cache(*m_Articulation, PxArticulationCache::ePOSITION);
    float* value = cache->jointPosition;
    for (size_t i = 1; i < layout.links.size(); ++i)
    {
        ArticulationBody& body = GetBody(*layout.links[i]);
        if (body.m_LastPosition.dofCount == body.GetDofCount()) // else it is another joint
            std::copy_n(body.m_LastPosition.values, body.GetDofCount(), value);
        value += body.GetDofCount();
    }
    m_Articulation->applyCache(*cache, PxArticulationCache::ePOSITION, true);
}

// --- Drives ---

namespace
{
struct Drives
{
    ArticulationDrive ArticulationJointSettings::*drives[3] = {};
    int32_t count = 0;
    bool hasOneValue = false; // for all of them
};

/// Finds the drives that move the joint, in the order of its values.
Drives FindDrives(const ArticulationBody& body)
{
    using S = ArticulationJointSettings;
    struct Way
    {
        ArticulationDofLock S::*lock;
        ArticulationDrive S::*drive;
    };
    constexpr Way kLinear[] = {{&S::linearX, &S::xDrive}, {&S::linearY, &S::yDrive}, {&S::linearZ, &S::zDrive}};
    constexpr Way kAngular[] = {{&S::twist, &S::xDrive}, {&S::swingY, &S::yDrive}, {&S::swingZ, &S::zDrive}};
    const S& settings = body.GetJointSettings();
    const int32_t dofCount = body.GetDofCount();
    if (dofCount == 0)
        return {};
    if (dofCount == 3)
        return {{&S::xDrive, &S::yDrive, &S::zDrive}, 3};
    if (settings.type == kRevoluteArticulation)
        return {{&S::xDrive}, 1, true};
    Drives drives{.hasOneValue = true};
    for (const Way& way : settings.type == kPrismaticArticulation ? kLinear : kAngular)
        if (settings.*way.lock != kDofLocked)
            drives.drives[drives.count++] = way.drive;
    return drives;
}

constexpr float ToDegrees(float radians)
{
    return radians * 0.5F / kPi * 360;
}
} // namespace

bool ArticulationBody::GetDriveValues(float ArticulationDrive::*which, dynamic_array<float>& values) const
{
    if (!IsSimulated())
        return false;
    const Layout layout(*m_Articulation);
    values.assign(size_t(layout.total), 0.0F);
    for (size_t i = 1; i < layout.links.size(); ++i)
    {
        const JointSettings& settings = GetBody(*layout.links[i]).m_Joint;
        const Drives drives = FindDrives(GetBody(*layout.links[i]));
        for (int32_t k = 0; k < (drives.hasOneValue ? std::min(drives.count, 1) : drives.count); ++k)
        {
            const float value = (settings.*drives.drives[k]).*which;
            values[size_t(layout.starts[i] + k)] = settings.type == kPrismaticArticulation ? value : ToRadians(value);
        }
    }
    return true;
}

bool ArticulationBody::SetDriveValues(float ArticulationDrive::*which, std::span<const float> values)
{
    if (!IsSimulated())
        return false;
    const Layout layout(*m_Articulation);
    if (!layout.HasSize(values.size()))
        return false;
    for (size_t i = 1; i < layout.links.size(); ++i)
    {
        ArticulationBody& body = GetBody(*layout.links[i]);
        const Drives drives = FindDrives(body);
        for (int32_t k = 0; k < drives.count; ++k)
        {
            const float value = values[size_t(layout.starts[i] + (drives.hasOneValue ? 0 : k))];
            ArticulationDrive drive = body.m_Joint.*drives.drives[k];
            drive.*which = body.m_Joint.type == kPrismaticArticulation ? value : ToDegrees(value);
            body.SetDrive(drives.drives[k], drive);
        }
    }
    return true;
}

// --- What PhysX computes ---

template <class Compute>
bool ArticulationBody::ComputeForces(PxArticulationCacheFlags state, Compute compute,
                                     dynamic_array<float>& forces) const
{
    if (!IsSimulated())
        return false;
    const Layout layout(*m_Articulation);
    m_Articulation->commonInit();
    Cache cache(*m_Articulation, state);
    compute(*cache, layout);
    forces = layout.ToList(cache->jointForce);
    return true;
}

bool ArticulationBody::GetJointGravityForces(dynamic_array<float>& forces) const
{
    return ComputeForces(
        PxArticulationCache::ePOSITION,
        [&](PxArticulationCache& cache, const Layout&) { m_Articulation->computeGeneralizedGravityForce(cache); },
        forces);
}

bool ArticulationBody::GetJointCoriolisCentrifugalForces(dynamic_array<float>& forces) const
{
    return ComputeForces(
        PxArticulationCache::eVELOCITY,
        [&](PxArticulationCache& cache, const Layout&) { m_Articulation->computeCoriolisAndCentrifugalForce(cache); },
        forces);
}

bool ArticulationBody::GetJointExternalForces(float step, dynamic_array<float>& forces) const
{
    return ComputeForces(
        PxArticulationCache::eFORCE,
        [&](PxArticulationCache& cache, const Layout& layout)
        {
            for (size_t i = 0; i < layout.links.size(); ++i)
            {
                const ArticulationBody& body = GetBody(*layout.links[i]);
                cache.externalForces[i].force = ToPx(body.GetAccumulatedForce(step));
                cache.externalForces[i].torque = ToPx(body.GetAccumulatedTorque(step));
            }
            m_Articulation->computeGeneralizedExternalForce(cache);
        },
        forces);
}

ArticulationReducedSpace
ArticulationBody::GetJointForcesForAcceleration(const ArticulationReducedSpace& acceleration) const
{
    ArticulationReducedSpace result;
    if (!IsSimulated())
        return result;
    if (acceleration.dofCount != GetDofCount())
    {
        LogErrorObject(GetInstanceID(),
                       "The DoFs of the provided acceleration should match those of the inbound joint");
        return result;
    }
    if (acceleration.dofCount == 0)
        return result;
    const Layout layout(*m_Articulation);
    const int32_t start = layout.starts[m_Link->getLinkIndex()] - layout.rootCount;
    m_Articulation->commonInit();
    Cache cache(*m_Articulation, PxArticulationCache::eACCELERATION);
    std::copy_n(acceleration.values, acceleration.dofCount, cache->jointAcceleration + start);
    m_Articulation->computeJointForce(*cache);
    std::copy_n(cache->jointForce + start, acceleration.dofCount, result.values);
    result.dofCount = acceleration.dofCount;
    return result;
}

bool ArticulationBody::GetDenseJacobian(int32_t& rows, int32_t& columns, dynamic_array<float>& elements) const
{
    if (!IsSimulated())
        return false;
    Cache cache(*m_Articulation);
    uint32_t rowCount = 0, columnCount = 0;
    m_Articulation->computeDenseJacobian(*cache, rowCount, columnCount);
    rows = int32_t(rowCount);
    columns = int32_t(columnCount);
    elements.assign(cache->denseJacobian, cache->denseJacobian + size_t(rowCount) * columnCount);
    return true;
}
