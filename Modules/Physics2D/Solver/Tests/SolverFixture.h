#pragma once

#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"

#include <gtest/gtest.h>

/// A world with the usual gravity, and what to throw into it.
class SolverFixture : public testing::Test
{
protected:
    static PolygonShape2D MakeBox(float halfWidth, float halfHeight, const Vector2f& center = Vector2f::kZero)
    {
        PolygonShape2D box;
        box.SetAsBox(halfWidth, halfHeight, center, 0);
        return box;
    }
    /// Adds a ground whose surface lies at height 0.
    PhysicsBody2D* AddGround()
    {
        PhysicsBody2D* ground = world.CreateBody({});
        const PolygonShape2D box = MakeBox(50, 1, Vector2f(0, -1));
        ground->CreateFixture({.shape = &box, .friction = 0.4F});
        return ground;
    }
    PhysicsBody2D* AddBody(const Shape2D& shape, const Vector2f& position,
                           PhysicsBodyType2D type = PhysicsBodyType2D::kDynamic)
    {
        PhysicsBody2D* body = world.CreateBody({.type = type, .position = position});
        body->CreateFixture({.shape = &shape, .friction = 0.4F, .density = 1});
        return body;
    }
    void Step(int count = 1, float dt = 0.02F)
    {
        for (int i = 0; i < count; ++i)
            world.Step(dt, 8, 3);
    }

    PhysicsWorld2D world{Vector2f(0, -9.81F)};
};
