#pragma once

namespace tessary::engine {

/// Makes the components and assets of this folder known to content files and peers. Calling it again does no harm.
void RegisterExtraClasses();

}  // namespace tessary::engine
