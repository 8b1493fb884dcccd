/*
 * Completes the records of particles that a script emits, using the module's start values wherever
 * the script gave none. Constants are filled in one record at a time, while curves, colours and
 * seeds are drawn from the module's random stream in groups of four. A property that was given
 * draws nothing, so it shifts the numbers that later properties get.
 */
#include "Modules/ParticleSystem/Birth/InitialModule.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleBuffer.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Runtime/Math/Float4Functions.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>

void InitialModule::FillEmitRecords(const ParticleBuffer& particles, const Matrix4x4f& emitter, float time,
                                    const ParticleEmissionParameters& parameters, std::span<ParticleRecord> records)
{
    const Float4 times = Splat(time);
    const auto fill = [&](bool isGiven, auto ParticleRecord::*field, auto value)
    {
        // A given property leaves an empty span, so the script's value stays.
        for (ParticleRecord& record : records.first(isGiven ? 0 : records.size()))
            record.*field = value;
    };
    /// Draws for one property after the other, and for each in groups of four.
    const auto draw = [&](bool isGiven, auto set)
    {
        // Each call writes four records, so the size has to be a multiple of 4: with 6 records,
        // the second group would write up to index 7.
        for (size_t i = 0; i < records.size() && !isGiven; i += 4)
            set(&records[i]);
    };
    const auto evaluate = [&](const MinMaxCurve& curve)
    { return MinMaxCurveEvaluator(curve)(times, random.GetFloats()); };

    fill(parameters.hasPosition, &ParticleRecord::position, emitter.GetPosition());
    // The third column is the emitter's z axis. It is not normalized here, so a scale in the
    // matrix carries over.
    fill(parameters.hasVelocity, &ParticleRecord::velocity, emitter.GetColumn(2).GetXYZ());
    // Records are also left alone when the particles have no axis to store.
    fill(parameters.hasAxisOfRotation || !particles.hasAxisOfRotation, &ParticleRecord::axisOfRotation,
         Vector3f(0, 0, 1));
    draw(parameters.hasRotation,
         [&](ParticleRecord* group)
         {
             // With 3D rotation a group takes three draws, in the order x, y, z. Otherwise it
             // takes one.
             const Float4 x = particles.rotation3D ? evaluate(startRotationX) : Splat(0);
             const Float4 y = particles.rotation3D ? evaluate(startRotationY) : Splat(0);
             const Float4 z = evaluate(startRotation);
             for (int i = 0; i < 4; ++i)
                 group[i].rotation = {x[i], y[i], z[i]};
         });
    fill(parameters.hasAngularVelocity, &ParticleRecord::angularVelocity, Vector3f::kZero);
    draw(parameters.hasStartSize,
         [&](ParticleRecord* group)
         {
             const Float4 x = Max(evaluate(startSize), Splat(0));
             const Float4 y = particles.size3D ? Max(evaluate(startSizeY), Splat(0)) : x;
             const Float4 z = particles.size3D ? Max(evaluate(startSizeZ), Splat(0)) : x;
             for (int i = 0; i < 4; ++i)
                 group[i].startSize = {x[i], y[i], z[i]};
         });
    draw(parameters.hasColor,
         [&](ParticleRecord* group)
         {
             ColorRGBA32 colors[4];
             startColor.Evaluate4(times, random.GetFloats(), colors);
             for (int i = 0; i < 4; ++i)
                 group[i].color = colors[i];
         });
    draw(parameters.hasRandomSeed,
         [&](ParticleRecord* group)
         {
             const UInt4 seeds = random.Next();
             for (int i = 0; i < 4; ++i)
                 group[i].randomSeed = seeds[i];
         });
    draw(parameters.hasLifetime,
         [&](ParticleRecord* group)
         {
             // The lower bound keeps the lifetime above zero, even where the curve gives 0 or
             // less.
             const Float4 lifetime = Max(evaluate(startLifetime), Splat(0.00001F));
             for (int i = 0; i < 4; ++i)
                 group[i].startLifetime = lifetime[i];
         });
    // This comes after the lifetimes are drawn, and covers given ones as well.
    for (ParticleRecord& record : records)
        record.remainingLifetime = record.startLifetime;
    fill(parameters.hasMeshIndex, &ParticleRecord::meshIndex, -1);
}
