/*
 * Lets physics play and tells how it ended: a ball on a hinge swings into a wall, a cart drives
 * down and brakes, and a flag is looked at. The coroutines wait for two marks that OnTriggerEnter
 * sets, one for the cart and one for whatever else falls in. The answers are measured from the
 * places of things afterwards, not assumed.
 */
#include "Samples/Scripts/Yard.h"

#include <cmath>

namespace Lanterns
{
IEnumerator* Yard::TearDownTheWall()
{
    RaycastHit hit;
    const Vector3 start = ball->GetTransform()->GetPosition();
    const Vector3 way = wall->GetPosition() + Vector3{0, 1.5F, 0} - start;
    // The direction is brought to length 1: a way of (0, 3, 4) has length 5 and becomes (0, 0.6,
    // 0.8).
    Physics::Raycast({start, way * (1 / way.Length())}, &hit);
    Tell("A ball of iron hangs %.1f feet from a wall of %d stones.", hit.distance, wall->GetChildCount());
    for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
        co_yield nullptr;
    TakePicture("the wall");
    co_yield New<WaitForSeconds>(0.1F);

    // Waits in game seconds get shorter, too: 1.5 of them take 0.75 on the clock. The scale is set
    // back before the last wait.
    Time::SetTimeScale(2); // saves time
    ball->GetComponent<Rigidbody>()->SetKinematic(false);
    while (!m_HasStoneFallen)
        co_yield New<WaitForFixedUpdate>();
    Tell("It swings, and stones fall into the garden.");
    for (int frame = 0; frame < 2; ++frame)
        co_yield nullptr;
    TakePicture("the breach");
    co_yield New<WaitForSeconds>(1.5F);
    // The anchor is given in the ball's own space and has to be brought into the world before it
    // can be compared. If the hinge holds, both ends are less than 0.1 apart.
    const Vector3 end = ball->GetTransform()->TransformPoint(ball->GetAnchor());
    Tell("The wall has %s. The chain has held: %s.", CountFallenStones() > 15 ? "a hole" : "hardly moved",
         (end - ball->GetConnectedAnchor()).Length() < 0.1F ? "yes" : "no");
    co_yield BringTheCart();
    Tell("A flag %s over the rubble.", IsFlagWaving() ? "blows in the wind" : "hangs down");
    TakePicture("the rubble");
    Time::SetTimeScale(1);
    co_yield New<WaitForSeconds>(0.1F);
}

IEnumerator* Yard::BringTheCart()
{
    cart->SetKinematic(false);
    // First all motor and no brake; on arrival the reverse, then 1.5 seconds to come to rest.
    DriveCart(100, 0);
    while (!m_HasCartArrived)
        co_yield New<WaitForFixedUpdate>();
    DriveCart(0, 1500);
    co_yield New<WaitForSeconds>(1.5F);
    Tell("A cart has come down its ramp for the stones. It %s.",
         cart->GetVelocity().Length() < 0.1F ? "stands" : "rolls on");
}

void Yard::DriveCart(float motorTorque, float brakeTorque)
{
    // Only direct children are looked at, and those without a wheel are passed over.
    for (int32_t i = 0; i < cart->GetTransform()->GetChildCount(); ++i)
        if (auto* wheel = cart->GetTransform()->GetChild(i)->GetComponent<WheelCollider>())
        {
            wheel->SetMotorTorque(motorTorque);
            wheel->SetBrakeTorque(brakeTorque);
        }
}

int32_t Yard::CountFallenStones() const
{
    int32_t count = 0;
    // A comparison adds 0 or 1. A stone counts as fallen when it lies more than 0.5 along z from
    // the wall's own plane; 16 of them make a hole.
    for (int32_t i = 0; i < wall->GetChildCount(); ++i)
        count += wall->GetChild(i)->GetLocalPosition().z > 0.5F;
    return count;
}

bool Yard::IsFlagWaving() const
{
    float reach = 0; // from the pole
    // Height is left out: a point at x 0.9 and z 0.6 is about 1.08 from the pole, which is enough
    // for waving.
    for (const Vector3& place : *flag->GetVertices())
        reach = std::max(reach, std::hypot(place.x, place.z));
    return reach > 1;
}

static const auto s_Yard = Class<Yard, MonoBehaviour>("Lanterns.Yard")
                               .Field("wall", &Yard::wall)
                               .Field("ball", &Yard::ball)
                               .Field("cart", &Yard::cart)
                               .Field("flag", &Yard::flag);
} // namespace Lanterns
