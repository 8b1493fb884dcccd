#pragma once

#include "Runtime/Math/Vector3f.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

/// The strength of a movement at ten strengths of the wind.
struct WindCurve
{
    /// The place of a strength from 0 to 1, found once for all curves.
    struct Place
    {
        explicit Place(float strength);
        int32_t low, high;
        float fraction;
    };
    float operator()(const Place& place) const
    {
        return samples[place.low] * (1 - place.fraction) + samples[place.high] * place.fraction;
    }

    float samples[10] = {};
};

/// The movement of the larger branches of a tree, or of the smaller ones.
struct SBranchWindLevel
{
    static const char* GetTypeString() { return "SBranchWindLevel"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    WindCurve distance;
    WindCurve directionAdherence;
    WindCurve whip;
    float turbulence = 0.3F;
    float twitch = 0.75F;
    float twitchFreqScale = 0.3F;
};

/// The movement of leaves.
struct SWindGroup
{
    static const char* GetTypeString() { return "SWindGroup"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    WindCurve rippleDistance;
    WindCurve tumbleFlip;
    WindCurve tumbleTwist;
    WindCurve tumbleDirectionAdherence;
    WindCurve twitchThrow;
    float twitchSharpness = 20;
    float roll[4] = {1, 1, 0.3F, 0.005F}; ///< only carried along for readers of the asset: no shader has them
    float leewardScalar = 1;
};

/// The settings for the movement of a kind of tree.
struct SpeedTreeWindParameters
{
    static constexpr int kOscillatorCount = 10;
    static constexpr int kRollingCount = 10;
    static constexpr int kGustCount = 7;

    static const char* GetTypeString() { return "SParams"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    float strengthResponse = 5; ///< seconds
    float directionResponse = 2.5F;
    float anchorOffset = 0;
    float anchorDistanceScale = 1;
    WindCurve oscillations[kOscillatorCount]; ///< how fast the clocks run
    float globalHeight = 50;
    float globalHeightExponent = 2;
    WindCurve globalDistance;
    WindCurve globalDirectionAdherence;
    SBranchWindLevel branches[2];
    SWindGroup leaves[2];
    WindCurve frondRippleDistance;
    float frondRippleTile = 10;
    float frondRippleLightingScalar = 1;
    // Kept for those who read the asset. The simulation doesn't use them.
    float rolling[kRollingCount] = {0.005F, 9, 32, 0.4F, 0.05F, 0.5F, 0.5F, -0.5F, 0.5F, 0.5F};
    float gusts[kGustCount] = {0, 0.5F, 1, 1, 4, 1, 1};
};

/// The values that shaders read, as "_ST_WindVector", "_ST_WindGlobal" and so on.
struct SpeedTreeWindConstants
{
    enum Name
    {
        kVector,
        kGlobal,
        kBranch,
        kBranchTwitch,
        kBranchWhip,
        kBranchAnchor,
        kBranchAdherences,
        kTurbulences,
        kLeaf1Ripple,
        kLeaf1Tumble,
        kLeaf1Twitch,
        kLeaf2Ripple,
        kLeaf2Tumble,
        kLeaf2Twitch,
        kFrondRipple,
        kCount
    };

    /// The time of a clock. For shaders it starts over now and then, when whole numbers of waves have passed: trees
    /// that have swayed for days would move by jerks.
    static float ReadClock(double time);
    void SetTime(int oscillator, double time);

    Vector4f vectors[kCount] = {};
};

/// The clocks of one tree: trees of one kind needn't sway together.
struct SpeedTreeWindTimes
{
    double lastTickTime = 0;
    bool syncsFromWind = false; ///< the next time they are those of the wind itself
    double times[SpeedTreeWindParameters::kOscillatorCount] = {};
    double previousTimes[SpeedTreeWindParameters::kOscillatorCount] = {};
};

/// Turns the wind that reaches a kind of tree into what its shaders bend branches and leaves by. Changes of the wind
/// come slowly, and stronger wind lets the clocks run faster.
///
///     wind.SetStrengthAndDirection(direction, strength);
///     wind.Advance(time);
///     const SpeedTreeWindConstants& constants = wind.GetConstants();
///
/// A plain value. Main thread only.
class SpeedTreeWind
{
public:
    static const char* GetTypeString() { return "SpeedTreeWind"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    /// Changes the wind. Transitions begin at the time of the last advance.
    void SetStrengthAndDirection(const Vector3f& direction, float strength);
    const Vector3f& GetTargetDirection() const { return m_Direction.target; }
    bool IsTransitioning() const;
    /// The force of the wind at present.
    Vector3f GetForce() const { return m_Direction.current * m_Strength.current; }

    void Advance(double time);
    /// Stops the wind. The previous frame counts as still, too, so that nothing has any motion.
    void BeStill();
    /// Has the next advance go on from here, as if no time had passed since the last one.
    void SetLastAdvanceTime(double time);
    void AdvanceTimes(SpeedTreeWindTimes& times) const;

    const SpeedTreeWindConstants& GetConstants() const { return m_Constants; }
    const SpeedTreeWindConstants& GetPreviousConstants() const { return m_PreviousConstants; }

    SpeedTreeWindParameters m_Parameters;
    Vector3f m_BranchAnchor = Vector3f::kZero;
    float m_MaxBranchLength = 0;
    enum Option
    {
        kDirectionalBranches1 = 3,
        kDirectionalBranches2 = 9,
        kOptionCount = 28 ///< the others are only carried along for readers of the asset
    };
    bool m_Options[kOptionCount] = {};

private:
    static constexpr double kNever = -1;

    template <class T>
    struct Transition
    {
        float GetProgress(double time) const;
        void Start(double now, float duration, const T& from, const T& to)
        {
            start = now;
            end = now + duration;
            origin = from;
            target = to;
        }

        T current, target, origin;
        double start = 0;
        double end = 0;
    };

    Vector3f GetAnchor() const;
    void FillConstants();

    Transition<float> m_Strength{0, 0, 0};
    Transition<Vector3f> m_Direction{Vector3f::kXAxis, Vector3f::kXAxis, Vector3f::kXAxis};
    Vector3f m_HalfwayDirection = Vector3f::kXAxis;
    double m_LastTime = kNever;
    float m_OscillatorDeltas[SpeedTreeWindParameters::kOscillatorCount] = {};
    double m_OscillatorTimes[SpeedTreeWindParameters::kOscillatorCount] = {};
    SpeedTreeWindConstants m_Constants;
    SpeedTreeWindConstants m_PreviousConstants;
};
