#pragma once

#include "tasks/canceller.h"

namespace VizOdiziv {

// A canceller that follows two: `outer`, which it shares with other work and does not keep alive,
// and `own`, which is for this work alone. Cancelling the outer one cancels the own one; cancelling
// the joint one cancels the own one only. Callbacks hear of both.
std::shared_ptr<Canceller> CreateJointCanceller(const std::weak_ptr<Canceller>& outer,
                                                std::shared_ptr<Canceller> own);

}  // namespace VizOdiziv
