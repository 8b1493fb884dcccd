#pragma once

/// The grip of a tyre on the ground, by how much it slips. Up to the extremum it grows, then it falls, and from the
/// asymptote on it stays the same. Scripts have the same struct.
struct WheelFrictionCurve
{
    static const char* GetTypeString() { return "WheelFrictionCurve"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(extremumSlip, "m_ExtremumSlip");
        transfer.Transfer(extremumValue, "m_ExtremumValue");
        transfer.Transfer(asymptoteSlip, "m_AsymptoteSlip");
        transfer.Transfer(asymptoteValue, "m_AsymptoteValue");
        transfer.Transfer(stiffness, "m_Stiffness");
    }
    bool operator==(const WheelFrictionCurve&) const = default;

    /// The force for a slip forwards or sideways.
    float Evaluate(float slip) const;

    float extremumSlip;
    float extremumValue;
    float asymptoteSlip;
    float asymptoteValue;
    float stiffness; ///< of the whole curve
};

/// The curves for both ways in which a tyre may slip.
struct WheelFriction
{
    WheelFrictionCurve forward = {0.4F, 1, 0.8F, 0.5F, 1};
    WheelFrictionCurve sideways = {0.2F, 1, 0.5F, 0.75F, 1};
};

struct TireForces
{
    float forward;
    float sideways;
};

/// Computes the forces of a tyre that presses on the ground with `load`. Together, both stay within an ellipse.
TireForces ComputeTireForces(const WheelFriction& friction, float forwardSlip, float sidewaysSlip, float load);
