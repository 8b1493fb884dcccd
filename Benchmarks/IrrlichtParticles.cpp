// What Particles.cpp is measured by. Its headers want C++17.
#include <benchmark/benchmark.h>
#include <irrlicht/irrlicht.h>

static constexpr float kLifetime = 1000; // nobody dies

namespace
{
// A device without a window or graphics, with one particle node in its scene. The scene owns the
// node, so dropping the device is enough.
struct IrrlichtParticles
{
    IrrlichtParticles()
    {
        device = irr::createDevice(irr::video::EDT_NULL);
        device->getLogger()->setLogLevel(irr::ELL_NONE);
        node = device->getSceneManager()->addParticleSystemSceneNode(false);
    }
    ~IrrlichtParticles() { device->drop(); }

    // The caller has to drop the emitter. Least and greatest rate are equal, and so are the two
    // lifetimes, so chance decides neither.
    irr::scene::IParticleEmitter* MakeEmitter(uint32_t countInSecond) const
    {
        constexpr auto kMilliseconds = uint32_t(kLifetime * 1000);
        const irr::video::SColor white(255, 255, 255, 255);
        return node->createRingEmitter({0, 0, 0}, 1, 0.1F, {0, 0.005F, 0}, countInSecond, countInSecond, white, white,
                                       kMilliseconds, kMilliseconds, 25);
    }

    irr::IrrlichtDevice* device;
    irr::scene::IParticleSystemSceneNode* node;
};
} // namespace

static void Particles_Frame_Irrlicht(benchmark::State& state)
{
    IrrlichtParticles particles;
    irr::scene::IParticleEmitter* emitter = particles.MakeEmitter(uint32_t(state.range()));
    particles.node->setEmitter(emitter);
    emitter->drop();
    // Starts at 1, as the node takes 0 for not yet started. The first call only notes the time;
    // the second, 1,000 ms later, emits a full second's worth, 16,000 particles. With the emitter
    // gone, none are added while the clock runs.
    uint32_t now = 1;
    particles.node->doParticleSystem(now);
    particles.node->doParticleSystem(now += 1000);
    particles.node->setEmitter(nullptr);
    // Gravity and fading are given 1,000,000 ms, as long as a life, so they work on the particles
    // from the first frame on.
    for (irr::scene::IParticleAffector* affector :
         {static_cast<irr::scene::IParticleAffector*>(particles.node->createGravityAffector({0, -0.01F, 0}, 1000000)),
          particles.node->createScaleParticleAffector({2, 2}),
          static_cast<irr::scene::IParticleAffector*>(particles.node->createFadeOutParticleAffector({}, 1000000))})
    {
        particles.node->addAffector(affector);
        affector->drop();
    }
    // At 20 ms a frame a life is enough for 50,000 frames.
    for (auto _ : state)
        particles.node->doParticleSystem(now += 20);
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(Particles_Frame_Irrlicht)->Arg(16000)->Unit(benchmark::kMicrosecond);

static constexpr uint32_t kBirthCount = 10000;

static void Particles_Emit_Irrlicht(benchmark::State& state)
{
    const IrrlichtParticles particles;
    irr::scene::IParticleEmitter* emitter = particles.MakeEmitter(kBirthCount);
    // Will point into the emitter's own array, which is filled anew by each call, so nothing is
    // freed here.
    irr::scene::SParticle* born = nullptr;
    for (auto _ : state)
        benchmark::DoNotOptimize(emitter->emitt(0, 1001, born));
    emitter->drop();
    state.SetItemsProcessed(state.iterations() * kBirthCount);
}
BENCHMARK(Particles_Emit_Irrlicht)->Unit(benchmark::kMicrosecond);
