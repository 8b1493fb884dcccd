#include "Modules/Physics2D/Solver/PhysicsFixture2D.h"

#include "Modules/Physics2D/Solver/BroadPhase2D.h"

void PhysicsFixture2D::UpdateProxies(const Transform2D& from, const Transform2D& to)
{
    for (int32_t i = 0; i < proxyCount; ++i)
        proxies[i].aabb = shape->ComputeAABB(from, i, true).GetUnion(shape->ComputeAABB(to, i, true));
}

void PhysicsFixture2D::Synchronize(BroadPhase2D& broadPhase, const Transform2D& from, const Transform2D& to)
{
    UpdateProxies(from, to);
    for (int32_t i = 0; i < proxyCount; ++i)
        broadPhase.MoveProxy(proxies[i].proxyId, proxies[i].aabb, to.position - from.position);
}

void PhysicsFixture2D::CreateProxies(BroadPhase2D& broadPhase, const Transform2D& transform)
{
    proxyCount = shape->GetChildCount();
    for (int32_t i = 0; i < proxyCount; ++i)
    {
        FixtureProxy2D& proxy = proxies[i];
        proxy.aabb = shape->ComputeAABB(transform, i, true);
        proxy.fixture = this;
        proxy.childIndex = i;
        proxy.proxyId = broadPhase.CreateProxy(proxy.aabb, &proxy);
    }
}

void PhysicsFixture2D::DestroyProxies(BroadPhase2D& broadPhase)
{
    for (int32_t i = 0; i < proxyCount; ++i)
    {
        broadPhase.DestroyProxy(proxies[i].proxyId);
        proxies[i].proxyId = BroadPhase2D::kNoProxy;
    }
    proxyCount = 0;
}
