#include "Modules/ParticleSystem/OverLife/ForceModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/TransformDirectionBounds.h"

void ForceModule::Reset()
{
    enabled = inWorldSpace = randomizePerFrame = false;
    for (MinMaxCurve* axis : {&x, &y, &z})
        axis->Reset(MinMaxCurve::kConstant, 0);
}

MinMaxAABB ForceModule::CalculateBounds(float lifetime, const Matrix4x4f& worldToLocal) const
{
    const Vector2f alongX = x.GetDoubleIntegratedRange(), alongY = y.GetDoubleIntegratedRange(),
                   alongZ = z.GetDoubleIntegratedRange();
    const float squared = lifetime * lifetime;
    const MinMaxAABB box(Vector3f(alongX.x, alongY.x, alongZ.x) * squared,
                         Vector3f(alongX.y, alongY.y, alongZ.y) * squared);
    return inWorldSpace ? TransformDirectionBounds(box, worldToLocal) : box;
}

template <class TransferFunction>
void ForceModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(x, "x");
    transfer.Transfer(y, "y");
    transfer.Transfer(z, "z");
    transfer.Transfer(inWorldSpace, "inWorldSpace");
    transfer.Transfer(randomizePerFrame, "randomizePerFrame");
    transfer.Align();
}
IMPLEMENT_MODULE_TRANSFER(ForceModule)
