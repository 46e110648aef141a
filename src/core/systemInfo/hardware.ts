import { createHash } from "node:crypto";
import { arch } from "node:os";
import { cpu, diskLayout, uuid } from "systeminformation";

interface Hardware {
  /** The same for the same machine, whatever is plugged in. */
  fingerprint: Buffer;
  identity: {
    cpuManufacturer: string;
    brand: string;
    arch: string;
    cores: number;
    physicalCores: number;
    machine: string;
    hdds: string[];
  };
}

let hardware: Promise<Hardware> | undefined;

/** Some systems take seconds to tell, so they are asked once. */
export function getHardware(): Promise<Hardware> {
  hardware ??= readHardware().catch((error) => {
    hardware = undefined;
    throw error;
  });
  return hardware;
}

async function readHardware(): Promise<Hardware> {
  const [{ manufacturer, brand, cores, physicalCores }, { os, hardware }, disks] = await Promise.all([
    cpu(),
    uuid(),
    diskLayout(),
  ]);
  const machine = os || hardware;
  const lasting = { cpuManufacturer: manufacturer, brand, arch: arch(), cores, physicalCores, machine };
  return {
    fingerprint: createHash("sha256").update(JSON.stringify(lasting)).digest(),
    identity: { ...lasting, hdds: disks.map(({ vendor, name }) => `${vendor} ${name}`.trim()) },
  };
}
