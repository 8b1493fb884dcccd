#include "Modules/ParticleSystem/Velocity/VelocityModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/TransformDirectionBounds.h"

void VelocityModule::Reset()
{
    enabled = inWorldSpace = false;
    for (MinMaxCurve* curve :
         {&x, &y, &z, &orbitalX, &orbitalY, &orbitalZ, &orbitalOffsetX, &orbitalOffsetY, &orbitalOffsetZ, &radial})
        curve->Reset(MinMaxCurve::kConstant, 0);
    speedModifier.Reset(MinMaxCurve::kConstant, 1);
}

MinMaxAABB VelocityModule::CalculateDisplacementBounds(float lifetime, const Matrix4x4f& worldToLocal) const
{
    const Vector2f alongX = x.GetValueRange(), alongY = y.GetValueRange(), alongZ = z.GetValueRange();
    const MinMaxAABB box(Vector3f(alongX.x, alongY.x, alongZ.x) * lifetime,
                         Vector3f(alongX.y, alongY.y, alongZ.y) * lifetime);
    return inWorldSpace ? TransformDirectionBounds(box, worldToLocal) : box;
}

template <class TransferFunction>
void VelocityModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(x, "x");
    transfer.Transfer(y, "y");
    transfer.Transfer(z, "z");
    transfer.Transfer(orbitalX, "orbitalX");
    transfer.Transfer(orbitalY, "orbitalY");
    transfer.Transfer(orbitalZ, "orbitalZ");
    transfer.Transfer(orbitalOffsetX, "orbitalOffsetX");
    transfer.Transfer(orbitalOffsetY, "orbitalOffsetY");
    transfer.Transfer(orbitalOffsetZ, "orbitalOffsetZ");
    transfer.Transfer(radial, "radial");
    transfer.Transfer(speedModifier, "speedModifier");
    transfer.Transfer(inWorldSpace, "inWorldSpace");
    transfer.Align();
}
IMPLEMENT_MODULE_TRANSFER(VelocityModule)
