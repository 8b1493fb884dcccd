#pragma once

#include "Modules/Physics2D/Solver/Collision/Shape2D.h"

class BroadPhase2D;
class Collider2D;
struct PhysicsBody2D;
struct PhysicsFixture2D;

/// One child of a fixture's shape, as the broad phase knows it.
struct FixtureProxy2D
{
    AABB2D aabb; ///< where the child is, or was on its way during the last step
    PhysicsFixture2D* fixture = nullptr;
    int32_t childIndex = 0;
    int32_t proxyId = -1;
};

/// Describes a fixture for PhysicsBody2D::CreateFixture. The shape is cloned.
struct FixtureDef2D
{
    const Shape2D* shape = nullptr;
    Collider2D* collider = nullptr;
    float friction = 0.2F;
    float restitution = 0;
    float density = 0;
    bool isSensor = false;
    uint16_t categoryBits = 1;
    uint16_t maskBits = 0xFFFF;
    int16_t groupIndex = 0;
};

/// A shape on a body. Bodies make and own them; a 2D collider keeps track of its own.
struct PhysicsFixture2D
{
    /// Makes the proxies' boxes cover the way from one place to another. The broad phase doesn't know of it yet.
    void UpdateProxies(const Transform2D& from, const Transform2D& to);
    /// Does the same, and tells the broad phase.
    void Synchronize(BroadPhase2D& broadPhase, const Transform2D& from, const Transform2D& to);

    /// Called by the body, or directly for a fixture without a body.
    void CreateProxies(BroadPhase2D& broadPhase, const Transform2D& transform);
    void DestroyProxies(BroadPhase2D& broadPhase);

    Shape2D* shape = nullptr;
    PhysicsBody2D* body = nullptr;
    PhysicsFixture2D* previous = nullptr; ///< of the same body
    PhysicsFixture2D* next = nullptr;
    FixtureProxy2D* proxies = nullptr; ///< one for each child of the shape
    int32_t proxyCount = 0;            ///< 0 while the body is inactive
    bool isSensor = false;

    float density = 0;
    float friction = 0;
    float restitution = 0;
    MassData2D massData;   ///< as of the last time that the body added it up
    float massDensity = 0; ///< the density of `massData`; 0 when the shape has changed since

    // Bits of game object layers. A contact moves this fixture's body only when this one receives from the other's
    // layer and the other one sends to ours.
    uint32_t layerBit = UINT32_MAX;
    uint32_t forceSendLayers = UINT32_MAX;
    uint32_t forceReceiveLayers = UINT32_MAX;
    uint32_t contactCaptureLayers = UINT32_MAX;

    // Only worlds without a filter of their own use these.
    uint16_t categoryBits = 1;
    uint16_t maskBits = 0xFFFF;
    int16_t groupIndex = 0;

    Collider2D* collider = nullptr;
};
